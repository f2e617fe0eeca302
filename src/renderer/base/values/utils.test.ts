import assert from 'node:assert/strict';
import { test } from 'node:test';
import { isAutoFocusSuppressed, suppressAutoFocus } from '../keyboard/focus.ts';
import { getErrorMessage } from './error-message.ts';
import { generateId } from './id.ts';

test('any failure has a readable message', () => {
  for (const [value, expected] of [
    [{ msg: '', message: 'x' }, ''],
    [{ backendMessage: 'Not found', message: 'GET failed' }, 'Not found'],
    [{ backendMessage: ' ', message: 'm' }, 'm'],
    [new Error('Broken'), 'Broken'],
    [{ code: 5 }, '{"code":5}'],
    [12n, '12'],
    [undefined, ''],
  ] as const) {
    assert.equal(getErrorMessage(value), expected);
  }
});

test('an id has the length asked for, or is a UUID', () => {
  assert.match(generateId(7), /^[\da-f]{7}$/);
  assert.match(generateId(40), /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/);
});

test('the focus is left alone for 700 ms', (context) => {
  context.mock.timers.enable({ apis: ['Date'] });
  suppressAutoFocus();
  context.mock.timers.tick(699);
  assert.ok(isAutoFocusSuppressed());
  context.mock.timers.tick(1);
  assert.ok(!isAutoFocusSuppressed());
});

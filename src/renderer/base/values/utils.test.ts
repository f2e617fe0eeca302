/*
 * Checks small helpers that share no state: failure texts, ids, the pause in focusing, and
 * requests in batches.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import { isAutoFocusSuppressed, suppressAutoFocus } from '../keyboard/focus.ts';
import { getErrorMessage } from './error-message.ts';
import { generateId } from './id.ts';
import { settleAll } from './settle-all.ts';

test('any failure has a readable message', () => {
  // An empty `msg` still wins, while a blank `backendMessage` is passed over. `12n` makes
  // `JSON.stringify` throw and falls back to `String`.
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
  // Seven digits come from four random bytes, whose eight digits are cut. A length of 40 still
  // gives the 36 characters of a UUID.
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

test('many requests are made a few at a time, and one that fails stops none of the others', async () => {
  let open = 0;
  let most = 0;
  const results = await settleAll(
    Array.from({ length: 500 }, (_, index) => index),
    async (index) => {
      open += 1;
      most = Math.max(most, open);
      // Keeps each request open for a turn of the loop, so that those running side by side are
      // counted together.
      await nextTurnOfLoop();
      open -= 1;
      if (index === 3) throw new Error('No');
      return index;
    },
  );
  // Exactly 16 shows both that the limit holds and that it is used in full.
  assert.equal(most, 16);
  // Collects each index whose result failed or stands in the wrong place, so the order is checked
  // too.
  assert.deepEqual(
    results.flatMap((result, index) => (result.status === 'fulfilled' && result.value === index ? [] : index)),
    [3],
  );
});

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findRegistrationFault } from './rules.ts';

test('a registration is checked in code points, and its name without the blanks around it', () => {
  for (const [username, password, confirmation, expected] of [
    [` ${'😀'.repeat(20)} `, '12345678', '12345678', undefined],
    ['😀'.repeat(21), '12345678', '12345678', 'login.rezu.registerUsernameRule'],
    ['  ', '12345678', '12345678', 'login.errors.empty'],
    ['ada', '😀'.repeat(7), '😀'.repeat(7), 'login.rezu.registerPasswordRule'],
    ['ada', '12345678', '12345678 ', 'login.rezu.registerMismatch'],
  ] as const) {
    assert.equal(findRegistrationFault({ username, password, confirmation }), expected, username);
  }
});

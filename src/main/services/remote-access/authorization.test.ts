/*
 * Exercises pairing codes and sessions against a clock that moves only when a test advances it, so
 * limits can be checked to the millisecond. The table reads the shared clock object again for
 * every decision.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { RemoteAuthorization, SESSION_MS } from './authorization.ts';

function start() {
  const clock = { now: 1_000_000 };
  const table = new RemoteAuthorization(() => clock.now);
  return { clock, table, pair: () => table.exchange(table.issue().token) };
}

test('a code works once, while it is the newest, and for five minutes', () => {
  const { clock, table } = start();
  const [replaced, newest] = [table.issue().token, table.issue().token];
  assert.equal(table.exchange(replaced), undefined);
  assert.ok(table.accepts(table.exchange(newest) ?? ''));
  assert.equal(table.exchange(newest), undefined);

  const late = table.issue().token;
  clock.now += 300_000;
  assert.equal(table.exchange(late), undefined);
});

test('after thirty guesses of any form, even the right code waits for the next minute', () => {
  const { clock, table } = start();
  const { token } = table.issue();
  for (const guess of ['', null, [token], `${token}0`, token.slice(1), 'é'.repeat(16)]) {
    for (let round = 0; round < 5; round += 1) assert.equal(table.exchange(guess), undefined);
  }
  // Six forms in five rounds spend the 30 attempts. The first guess opened the window, so 59,999
  // ms later it still holds, and one more millisecond resets the count.
  clock.now += 59_999;
  assert.equal(table.exchange(token), undefined);
  clock.now += 1;
  assert.ok(table.exchange(token));
});

test('a seventeenth browser uses its code up in vain, until a session has run out', () => {
  const { clock, table, pair } = start();
  const first = pair() ?? '';
  clock.now += 1;
  const others = Array.from({ length: 15 }, () => pair() ?? '');
  const { token } = table.issue();
  assert.equal(table.exchange(token), undefined);
  table.revoke(others.pop() ?? '');
  assert.equal(table.exchange(token), undefined);
  assert.ok(pair());

  // The first session began one millisecond before the others, so it has now run out exactly while
  // they have 1 ms left. Its place is what the last pairing takes.
  clock.now += SESSION_MS - 1;
  assert.deepEqual([table.accepts(first), others.every((id) => table.accepts(id))], [false, true]);
  assert.ok(pair());
});

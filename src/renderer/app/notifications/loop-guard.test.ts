import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createLoopGuard } from './loop-guard.ts';

test("each direction of this user's pairs warns once a minute", (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const toWarning = createLoopGuard();
  const warns = (from: string, to: string, user_id = 'me') =>
    toWarning({ user_id, from_conversation_id: from, to_conversation_id: to }, 'me') !== undefined;

  assert.deepEqual(
    [warns('a', 'b', 'other'), warns('a', 'b'), warns('a', 'b'), warns('b', 'a')],
    [false, true, false, true],
  );
  t.mock.timers.tick(60_000);
  assert.ok(warns('a', 'b'));
});

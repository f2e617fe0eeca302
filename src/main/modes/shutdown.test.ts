import assert from 'node:assert/strict';
import { test } from 'node:test';
import { runQuitCleanup } from './shutdown.ts';

test('a quit goes on past a step that fails, and ends at its limit when one hangs', async (t) => {
  for (const level of ['info', 'warn', 'error'] as const) t.mock.method(console, level, () => {});
  const hanging = t.mock.fn(() => new Promise(() => {}));
  await runQuitCleanup({ fail: () => Promise.reject(new Error('no')), hang: hanging }, 20);
  assert.equal(hanging.mock.callCount(), 1);
});

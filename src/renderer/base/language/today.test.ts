import assert from 'node:assert/strict';
import { mock, test } from 'node:test';

test('a window that is open at midnight hears of the new day once', async () => {
  mock.timers.enable({ apis: ['Date', 'setInterval'], now: new Date(2026, 4, 7, 23, 58) });
  const { today } = await import('./today.ts');
  const days: number[] = [];
  const unsubscribe = today.subscribe(() => days.push(today.get().getDate()));
  mock.timers.tick(10 * 60_000);
  unsubscribe();
  assert.deepEqual(days, [8]);
  mock.timers.reset();
});

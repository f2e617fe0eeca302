/*
 * Checks that calls share one load per key, and that a failure isn't kept.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createCachedLoader } from './cached-loader.ts';

test('a key is loaded once, unless loading it failed', async () => {
  const loadOnce = createCachedLoader<number>();
  await assert.rejects(loadOnce('a', () => Promise.reject(new Error('offline'))));
  let count = 0;
  const ask = (key: string) => loadOnce(key, async () => ++count);
  // The second a gets the promise of the first, so the counter reaches only 2, for b.
  assert.deepEqual(await Promise.all([ask('a'), ask('a'), ask('b')]), [1, 1, 2]);
  assert.equal(await ask('a'), 1);
});

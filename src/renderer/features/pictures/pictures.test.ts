/*
 * Checks how ratios are read and how far a picture can be panned.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { confineView } from './gallery/zoom.ts';
import { parseAspectRatio } from './slot.ts';

test('what is no ratio is a square', () => {
  assert.deepEqual(['16:8', 0.5, '4:0', 'auto', 0, '-4:-2', undefined].map(parseAspectRatio), [2, 0.5, 1, 1, 1, 1, 1]);
});

test('a picture can be moved only as far as it is larger than its stage', () => {
  const confine = (scale: number) => confineView({ scale, x: 9000, y: -9000 }, { width: 800, height: 400, aspect: 1 });
  // At 1.5 the 400 px square is 600 px: 200 more than the height, so 100 each way, but narrower
  // than the stage, so x is 0.
  assert.deepEqual([0.48, 1, 1.5, 5.6].map(confine), [
    { scale: 0.5, x: 0, y: 0 },
    { scale: 1, x: 0, y: 0 },
    { scale: 1.5, x: 0, y: -100 },
    { scale: 5, x: 600, y: -800 },
  ]);
});

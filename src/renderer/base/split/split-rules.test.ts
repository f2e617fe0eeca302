/*
 * Checks how a stored size is read and how a drag changes a split, each row of the table becoming
 * a test of its own.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { dragSplit, parseStoredSize, type SplitLimits } from './split-rules.ts';

const RATIO: SplitLimits = { unit: 'ratio', defaultWidth: 50, minWidth: 20, maxWidth: 80, collapsedWidth: 0 };
const SIDER: SplitLimits = { ...RATIO, unit: 'px', minWidth: 200, maxWidth: 500, collapseThreshold: 200 };

test('a stored size counts only when it is a number within the bounds', () => {
  const sizes = ['62.5', 'abc', '', '81', undefined].map((text) => parseStoredSize(text, RATIO));
  assert.deepEqual(sizes, [62.5, 50, 50, 50, 50]);
});

// From 288, -138 px leaves 150, under the threshold of 200, so the region collapses; a collapsed
// one counts from 0.
for (const [name, limits, [size, collapsed], deltaPx, expected] of [
  ['a ratio follows the share of the container', RATIO, [50, false], 100, [60, false]],
  ['a ratio stops at its bound', RATIO, [50, false], -500, [20, false]],
  ['a region that collapses keeps its width for later', SIDER, [288, false], -138, [288, true]],
  ['a collapsed region stays so below the threshold', SIDER, [288, true], 199, [288, true]],
  ['a collapsed region opens from nothing', SIDER, [288, true], 210, [210, false]],
] as const) {
  test(name, () => {
    // In a container of 1000 px, 100 px are 10 points, so 50 becomes 60.
    assert.deepEqual(dragSplit({ size, collapsed }, deltaPx, 1000, limits), {
      size: expected[0],
      collapsed: expected[1],
    });
  });
}

/*
 * Checks the rules for window bounds, zoom shortcuts and crash recovery without opening a window.
 * Displays, key presses and the clock are plain values handed to the functions, and only the
 * recovery test touches the disk, through a temporary folder.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { resolveInitialBounds, resolveMinimumSize } from './bounds.ts';
import { createRendererRecoveryPolicy } from './crash-recovery.ts';
import { getZoomShortcutAction } from './zoom.ts';

/**
 * Two displays side by side: a tall second one from x -2000 to 0, and the primary one from 0 to
 * 2000, 1000 high.
 */
const displays = [-2000, 0].map((x) => {
  const area = { x, y: 0, width: 2000, height: x === 0 ? 1000 : 3000 };
  return { bounds: area, workArea: area, isPrimary: x === 0 };
});
const onSecond = { x: -1500, y: 10, width: 900, height: 700 };
// A case without its own expectation gets the default size, 80 percent of the primary display's
// 2000 by 1000. It has no x or y, so dropped bounds leave no position behind.
for (const { name, saved, expected = { width: 1600, height: 800 } } of [
  { name: 'bounds on a second display are kept', saved: onSecond, expected: onSecond },
  {
    name: 'bounds from a larger screen are made to fit this one',
    saved: { x: 300, y: 128, width: 1900, height: 1400 },
    expected: { x: 100, y: 0, width: 1900, height: 968 },
  },
  { name: 'bounds on a display that is gone are dropped', saved: { ...onSecond, x: 2000 } },
  { name: 'bounds below the minimum are dropped', saved: { ...onSecond, height: 599 } },
  { name: 'rubbish for bounds is dropped', saved: { ...onSecond, width: '900' } },
]) {
  test(name, () => assert.deepEqual(resolveInitialBounds(saved, displays), expected));
}

test('on a screen below the minimum size the window takes what there is', () => {
  const workArea = { x: 0, y: 20, width: 1024, height: 560 };
  const small = [{ bounds: workArea, workArea, isPrimary: true }];
  // The width is 80 percent of 1024, rounded down. The same share of the height would be 448,
  // below the minimum of 528, which is itself 32 less than the 560 there are.
  assert.deepEqual(resolveInitialBounds(undefined, small), { width: 819, height: 528 });
  assert.deepEqual(resolveMinimumSize(small), { width: 800, height: 528 });
});

test('zoom shortcuts need the primary modifier of the system, and nothing else', () => {
  // Each case changes a few fields of this press. The code is empty unless a case sets it, so that
  // the key alone decides.
  const press = {
    type: 'keyDown',
    code: '',
    control: true,
    meta: false,
    alt: false,
    shift: false,
    isComposing: false,
  } as const;
  for (const [input, platform, expected] of [
    [{ key: '=' }, 'win32', 'zoomIn'],
    [{ key: '=' }, 'darwin', undefined],
    [{ key: '_', control: false, meta: true }, 'darwin', 'zoomOut'],
    [{ key: '=', alt: true }, 'linux', undefined],
    [{ key: '0', isComposing: true }, 'linux', undefined],
    [{ key: '۰', code: 'Numpad0' }, 'linux', 'resetZoom'],
    [{ key: 'Insert', code: 'Numpad0' }, 'linux', undefined],
  ] as const) {
    assert.equal(getZoomShortcutAction({ ...press, ...input }, platform), expected, JSON.stringify(input));
  }
});

test('a page that keeps dying is reloaded ever more slowly, relaunched once, and then left', () => {
  using folder = createTemporaryFolder();
  let time = 1_000_000;
  const createPolicy = () => createRendererRecoveryPolicy(join(folder.path, 'state.json'), () => time);
  const first = createPolicy();
  assert.deepEqual(
    [1, 2, 3, 4].map(() => first.onCrash('crashed')),
    [...[0, 1000, 5000].map((delayMs) => ({ kind: 'reload', delayMs })), { kind: 'relaunch' }],
  );
  // A fresh policy on the same file stands for the application after its relaunch: its own count
  // is zero, but the relaunch time it reads is 0 ms old.
  assert.deepEqual(createPolicy().onCrash('launch-failed'), { kind: 'give-up' });

  // Five minutes exceed the 60 seconds that reset the count, and exactly reach the throttle, which
  // holds only below its limit. So both a reload at once and another relaunch are possible again.
  time += 5 * 60_000;
  assert.deepEqual(first.onCrash('crashed'), { kind: 'reload', delayMs: 0 });
  assert.deepEqual(first.onCrash('launch-failed'), { kind: 'relaunch' });
});

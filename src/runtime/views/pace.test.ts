/*
 * Feeds frames to `followPace` on a mocked clock, so the pauses take no real time.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { followPace } from './pace.ts';

test('frames in a row are a movement, until none has come for a while; a blinking caret is none', (context) => {
  context.mock.timers.enable({ apis: ['Date', 'setTimeout'] });
  const changes: boolean[] = [];
  const pace = followPace((isMoving) => changes.push(isMoving));
  const draw = (pauseMs: number, count: number) => {
    for (let frame = 0; frame < count; frame++) {
      context.mock.timers.tick(pauseMs);
      pace.noteFrame();
    }
  };
  draw(500, 5);
  assert.deepEqual(changes, []);
  draw(120, 5);
  assert.deepEqual(changes, [true]);
  // The first 500 ms are too few; the second reach 1000 ms since the last quick frame, and rest is
  // announced.
  draw(500, 5);
  assert.deepEqual(changes, [true, false]);
});

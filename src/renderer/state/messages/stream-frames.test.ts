/*
 * Runs the frame scheduler on mocked time with a hand-made `requestAnimationFrame` and records the
 * frames in which chats are drawn. Each chat queues itself again until three different frames have
 * been drawn in.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onNextStreamFrame } from './stream-frames.ts';

// Six draws of 8 ms take 48 ms, about 31 more than a frame. Four times that is a rest of some 125
// ms, which ends during frame 8, so frame 9 draws next.
for (const { name, chats, costMs, expected } of [
  { name: 'a lone chat takes every other frame, also when slow', chats: 1, costMs: 40, expected: [0, 2, 4] },
  { name: 'a lone chat that stops the window leaves time for its news', chats: 1, costMs: 400, expected: [0, 24, 48] },
  { name: 'chats that fit into a frame get no rest', chats: 6, costMs: 1, expected: [0, 2, 4] },
  { name: 'chats that overrun a frame leave the next ones free', chats: 6, costMs: 8, expected: [0, 9, 18] },
]) {
  test(name, (t) => {
    t.mock.timers.enable({ apis: ['setTimeout', 'Date'] });
    t.mock.method(performance, 'now', () => Date.now());
    const callbacks: FrameRequestCallback[] = [];
    globalThis.requestAnimationFrame = (callback) => callbacks.push(callback);
    const drawnIn: number[] = [];
    let frame = 0;

    function stream(): void {
      onNextStreamFrame(() => {
        drawnIn.push(frame);
        t.mock.timers.tick(costMs);
        if (new Set(drawnIn).size < expected.length) stream();
      });
    }
    for (let chat = 0; chat < chats; chat += 1) stream();
    for (; frame < 80; frame += 1) {
      const endMs = Date.now() + 17;
      // Emptied first, so that a callback requested during this frame waits for the next.
      for (const callback of callbacks.splice(0)) callback(0);
      t.mock.timers.tick(Math.max(endMs - Date.now(), 0));
    }
    assert.deepEqual(
      drawnIn,
      expected.flatMap((each) => Array(chats).fill(each)),
    );
  });
}

import assert from 'node:assert/strict';
import { test } from 'node:test';
import { paceFrames } from './serve-view.ts';

test('a slow window skips frames, but always gets the last one', () => {
  const sent: number[] = [];
  const frames = paceFrames((picture) => sent.push(...picture));
  for (const frame of [1, 2, 3, 4, 5]) frames.offer(Uint8Array.of(frame));
  assert.deepEqual(sent, [1, 2]);
  for (const _ of [1, 2, 3]) frames.notePainted();
  assert.deepEqual(sent, [1, 2, 5]);
});

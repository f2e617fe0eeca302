import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { waitFor } from '../../../test/support/wait-for.ts';
import { startPatience } from './waiting.ts';

/** To every timer it is as if the machine had slept. */
const sleep = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);

test('patience does not end with a sleep that was longer, but later, when it has passed awake', async () => {
  let isOver = false;
  using _patience = startPatience(1_000, () => {
    isOver = true;
  });
  sleep(2_500);
  await delay(0);
  assert.equal(isOver, false);
  await waitFor('its end', () => isOver);
});

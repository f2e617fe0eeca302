import assert from 'node:assert/strict';
import { test } from 'node:test';
import { holdActiveLease } from './active-lease.ts';

test('the lease is renewed at each showing and every 30 s, never while hidden or after the page has gone', (context) => {
  const { timers } = context.mock;
  timers.enable({ apis: ['setInterval'] });
  const page = Object.assign<EventTarget, { visibilityState: DocumentVisibilityState }>(new EventTarget(), {
    visibilityState: 'hidden',
  });
  const turn = (visibilityState: DocumentVisibilityState) =>
    Object.assign(page, { visibilityState }).dispatchEvent(new Event('visibilitychange'));
  const send = context.mock.fn(() => Promise.reject(new Error('The backend is away')));
  const release = holdActiveLease(send, page);

  const steps: [step: () => unknown, sentSoFar: number][] = [
    [() => timers.tick(60_000), 0],
    [() => turn('visible'), 1],
    [() => timers.tick(20_000), 1],
    [() => turn('hidden'), 1],
    [() => turn('visible'), 2],
    [() => timers.tick(29_000), 2],
    [() => timers.tick(1000), 3],
    [release, 3],
    [() => turn('visible'), 3],
    [() => timers.tick(60_000), 3],
  ];
  for (const [step, sentSoFar] of steps) {
    step();
    assert.equal(send.mock.callCount(), sentSoFar, String(step));
  }
});

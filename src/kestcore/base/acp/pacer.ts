import { setImmediate as afterPendingWork, setTimeout as delay } from 'node:timers/promises';

const SHARE_OF_TIME = 0.25;
const BURST_MS = 500;

/**
 * Keeps one agent from taking more than its share of the thread that serves all conversations. Tell it the time spent
 * on the agent's output; it waits only once a burst has been used up.
 */
export function createPacer(): (spentMs: number) => Promise<void> {
  let creditMs = BURST_MS;
  let creditedAtMs = performance.now();
  return async (spentMs) => {
    const nowMs = performance.now();
    creditMs = Math.min(creditMs + (nowMs - creditedAtMs) * SHARE_OF_TIME, BURST_MS) - spentMs;
    creditedAtMs = nowMs;
    // A pause of the whole machine counts as time spent, and must not be paid back in full.
    creditMs = Math.max(creditMs, -BURST_MS);
    // A full pipe is read again at once, which would leave no turn to anyone else during a burst.
    await (creditMs < 0 ? delay(-creditMs / SHARE_OF_TIME) : afterPendingWork());
  };
}

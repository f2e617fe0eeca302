// Timers stand still in sleep and know nothing of a clock that is set, so the clock is read again this often.
const LONGEST_WAIT_MS = 30_000;
const RETRY_MS = 5_000;

export interface Clock {
  now(): number;
  /** Returns the function that cancels the timer. */
  setTimer(ring: () => unknown, delayMs: number): () => void;
}

export const SYSTEM_CLOCK: Clock = {
  now: Date.now,
  setTimer(ring, delayMs) {
    const timer = setTimeout(ring, delayMs);
    return () => clearTimeout(timer);
  },
};

/** The one timer of all tasks. It calls `onDue` when the earliest stored time has come; `onDue` must move that time. */
export function createAlarm(clock: Clock, findNextTime: () => number | undefined, onDue: () => Promise<void>) {
  let cancel: (() => void) | undefined;
  let isStopped = false;

  function plan(leastMs = 0): void {
    cancel?.();
    const time = isStopped ? undefined : findNextTime();
    if (time === undefined) return;
    cancel = clock.setTimer(ring, Math.max(leastMs, Math.min(time - clock.now(), LONGEST_WAIT_MS)));
  }

  async function ring(): Promise<void> {
    try {
      if ((findNextTime() ?? Infinity) <= clock.now()) await onDue();
      plan();
    } catch (error) {
      console.error('[schedules] The tasks that are due could not be started:', error);
      plan(RETRY_MS);
    }
  }

  function stop(): void {
    isStopped = true;
    cancel?.();
  }
  return { plan, stop };
}

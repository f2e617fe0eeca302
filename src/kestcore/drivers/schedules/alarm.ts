// Timers stand still in sleep and know nothing of a clock that is set, so the clock is read again this often.
const LONGEST_WAIT_MS = 30_000;
const RETRY_MS = 5_000;
/** A run that would begin later than this was slept through, or jumped over by the clock. */
export const TOLERATED_DELAY_MS = 60_000;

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

interface Plans {
  findNextTime(): number | undefined;
  /** The earliest stored time has come, and must be moved. */
  onDue(): Promise<void>;
  onClockSetBack(): Promise<void>;
}

/** The one timer of all tasks. */
export function createAlarm(clock: Clock, { findNextTime, onDue, onClockSetBack }: Plans) {
  // Nobody knows what the clock said before this start, so the first ring counts as after a correction.
  let latestMs = Infinity;
  let cancel: (() => void) | undefined;
  let isStopped = false;

  function plan(leastMs = 0): void {
    cancel?.();
    latestMs = Math.max(latestMs, clock.now());
    const time = isStopped ? undefined : findNextTime();
    if (time === undefined) return;
    cancel = clock.setTimer(ring, Math.max(leastMs, Math.min(time - clock.now(), LONGEST_WAIT_MS)));
  }

  async function ring(): Promise<void> {
    try {
      if (latestMs - clock.now() > TOLERATED_DELAY_MS) {
        await onClockSetBack();
        latestMs = clock.now();
      }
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

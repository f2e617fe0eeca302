const LONGEST_TICK_MS = 5_000;
/** A timer that is this late has slept, or everybody was held up with it. */
const LATE_MS = 1_000;

export type Patience = ReturnType<typeof startPatience>;

/**
 * Calls back when the limit has passed awake. On most systems the time of timers goes on while the machine sleeps, and
 * whoever is at work would have been "silent for too long" when its lid opens. After a sleep the limit begins anew.
 */
export function startPatience(limitMs: number, onOver: () => void) {
  let isStopped = false;
  let leftMs = limitMs;
  let timer: NodeJS.Timeout;

  function wait(): void {
    const tickMs = Math.min(leftMs, LONGEST_TICK_MS);
    const dueMs = performance.now() + tickMs;
    timer = setTimeout(() => {
      const hasSlept = performance.now() > dueMs + LATE_MS;
      leftMs = hasSlept ? limitMs : leftMs - tickMs;
      if (leftMs > 0) wait();
      else onOver();
    }, tickMs);
  }

  function renew(): void {
    if (isStopped) return;
    clearTimeout(timer);
    leftMs = limitMs;
    wait();
  }

  function stop(): void {
    isStopped = true;
    clearTimeout(timer);
  }

  wait();
  return { renew, stop, [Symbol.dispose]: stop };
}

/** Gives the function that ends the count, and tells for how long we were awake. */
export function countAwake(): () => number {
  let countedMs = 0;
  let lookedMs = performance.now();
  function look(): void {
    const passedMs = performance.now() - lookedMs;
    lookedMs += passedMs;
    countedMs += Math.min(passedMs, LONGEST_TICK_MS + LATE_MS);
  }
  const timer = setInterval(look, LONGEST_TICK_MS).unref();
  return () => {
    clearInterval(timer);
    look();
    return countedMs;
  };
}

/** The result of `work`, unless the signal fires first. The work itself goes on. */
export function untilAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason);
    if (signal.aborted) giveUp();
    signal.addEventListener('abort', giveUp, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}

/** The result of `work`, or the failure that `onTimeout` makes when it takes too long. */
export async function withinTime<Result>(work: Promise<Result>, limitMs: number, onTimeout: () => Error) {
  const timeout = new AbortController();
  using _patience = startPatience(limitMs, () => timeout.abort(onTimeout()));
  return await untilAborted(work, timeout.signal);
}

/** Gives `work` some time. For courtesies after which we go on whatever came of them. */
export async function allowTime(work: Promise<unknown>, limitMs: number): Promise<void> {
  await Promise.allSettled([untilAborted(work, AbortSignal.timeout(limitMs))]);
}

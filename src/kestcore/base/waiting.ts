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
  const timer = setTimeout(() => timeout.abort(onTimeout()), limitMs);
  try {
    return await untilAborted(work, timeout.signal);
  } finally {
    clearTimeout(timer);
  }
}

/** Gives `work` some time. For courtesies after which we go on whatever came of them. */
export async function allowTime(work: Promise<unknown>, limitMs: number): Promise<void> {
  await Promise.allSettled([untilAborted(work, AbortSignal.timeout(limitMs))]);
}

import { setTimeout as delay } from 'node:timers/promises';

const POLL_MS = 15;

export async function withTimeout<Value>(work: Promise<Value>, timeoutMs: number, what: string): Promise<Value> {
  const expiry = Promise.withResolvers<never>();
  const timer = setTimeout(() => expiry.reject(new Error(`${what} took longer than ${timeoutMs} ms`)), timeoutMs);
  try {
    return await Promise.race([work, expiry.promise]);
  } finally {
    clearTimeout(timer);
  }
}

/** For changes of which no event tells. False when the time ran out. */
export async function pollUntil(isDone: () => Promise<boolean | undefined>, timeoutMs: number): Promise<boolean> {
  const deadline = performance.now() + timeoutMs;
  while (!(await isDone())) {
    if (performance.now() > deadline) return false;
    await delay(POLL_MS);
  }
  return true;
}

/** Runs the tasks given to it one after another; a failure reaches only the task's own caller. */
export function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Value>(task: () => Promise<Value>): Promise<Value> => {
    const result = last.then(task, task);
    last = result;
    return result;
  };
}

import { randomUUID } from 'node:crypto';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import type { Retry } from './kestrix-contract.ts';

const MAX_REASON_LENGTH = 300;

export type RetryListener = (reason: string, retry: Retry) => void;

/** Follows an agent's log for the lines of its `retryLine`. Gives the function by which one listens to them. */
export function followLoggedRetries(log: Readable, retryLine: RegExp | undefined, redact: (text: string) => string) {
  const listeners = new Set<RetryListener>();
  let episode: { id: string; startMs: number; attempts: number } | undefined;

  function read(line: string): void {
    const found = retryLine?.exec(line)?.groups;
    if (!found) return;
    const attempts = Number(found.attempts);
    // Nothing says that a request got through; the count of the next one just begins anew.
    if (!episode || attempts <= episode.attempts) episode = { id: randomUUID(), startMs: Date.now(), attempts };
    episode.attempts = attempts;
    const reason = redact(found.reason?.replaceAll('\\"', '"') ?? '').slice(0, MAX_REASON_LENGTH);
    const retry = { episodeId: episode.id, attempts, elapsedMs: Date.now() - episode.startMs };
    for (const listener of listeners) listener(reason, retry);
  }

  if (retryLine) createInterface({ input: log }).on('line', read);
  return (listener: RetryListener): (() => void) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
}

import type { BackendClient } from '../test/support/backend-client.ts';

/** One line of `npm run bench`. Every other file in this folder exports `measure(): Promise<Figure[]>`. */
export interface Figure {
  name: string;
  value: number;
  unit: string;
  /** What we aim for, in the same unit. */
  aim?: { atMost: number } | { atLeast: number };
}

export function median(values: readonly number[]): number {
  return quantile(values, 0.5);
}

/** The value below which this share of the values lies. */
export function quantile(values: readonly number[], share: number): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.floor(sorted.length * share)] ?? Number.NaN;
}

/** Runs `sample` several times, one after another, so that the runs do not disturb each other. */
export async function repeat<Sample>(runs: number, sample: () => Promise<Sample>): Promise<Sample[]> {
  const samples: Sample[] = [];
  for (let run = 0; run < runs; run += 1) samples.push(await sample());
  return samples;
}

/** The longest wait for a small answer while `work` goes on. */
export async function measureStallMs(backend: Pick<BackendClient, 'call'>, work: Promise<unknown>): Promise<number> {
  let isOver = false;
  const ended = work.finally(() => {
    isOver = true;
  });
  let longestMs = 0;
  while (!isOver) {
    const startMs = performance.now();
    await backend.call('GET', '/api/settings/client');
    longestMs = Math.max(longestMs, performance.now() - startMs);
  }
  await ended;
  return longestMs;
}

import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '../../common/values.ts';
import { logFailure } from '../log/failures.ts';
import { askTask, isWebAddress, openResult, placeOrder, ServiceFailure } from './driver.ts';
import type { JobStore, Order, StoredJob } from './jobs.ts';
import { readReference, storeResult } from './media-files.ts';
import type { KeyedProfile } from './profiles.ts';

const FIRST_POLL_MS = 500;
const LONGEST_POLL_MS = 5_000;
const MAX_FAILED_POLLS = 10;
const LONGEST_WAIT_MS = 2 * 60 * 60_000;

/** Takes jobs from wherever their orders stand to their results. */
export function createJobRunner(store: JobStore, resultsFolder: string) {
  const runs = new Map<string, { stopper: AbortController; ended: Promise<void> }>();

  function start(job: StoredJob, profile: KeyedProfile): void {
    const stopper = new AbortController();
    const ended = run(job, profile, stopper.signal).catch(logFailure('[MediaStudio] Failed to save a job:'));
    runs.set(job.id, { stopper, ended });
  }

  async function run(job: StoredJob, profile: KeyedProfile, signal: AbortSignal): Promise<void> {
    job.status = 'running';
    job.error = undefined;
    const outcomes = await Promise.allSettled(job.orders.map((_, index) => fulfil(job, index, profile, signal)));
    const failure = outcomes.find((outcome) => outcome.status === 'rejected');
    if (!failure) job.status = 'completed';
    else if (signal.aborted) job.status = 'interrupted';
    else Object.assign(job, { status: 'failed', error: errorMessage(failure.reason) });
    runs.delete(job.id);
    await store.save();
  }

  async function fulfil(job: StoredJob, index: number, profile: KeyedProfile, signal: AbortSignal): Promise<void> {
    const order = job.orders[index];
    if (!order || order.stage === 'stored') return;

    function advance(next: Order): Promise<void> {
      job.orders[index] = next;
      return store.save();
    }

    async function place(): Promise<string> {
      const references = await Promise.all(job.options.files.map(readReference));
      let hasLeft = false;
      try {
        await advance({ stage: 'sent' });
        signal.throwIfAborted();
        hasLeft = true;
        const answer = await placeOrder(profile, job, references, signal);
        if ('source' in answer) {
          if (isWebAddress(answer.source)) await advance({ stage: 'ready', url: answer.source });
          return answer.source;
        }
        await advance({ stage: 'accepted', taskId: answer.taskId });
        return awaitTask(profile, answer.taskId, signal);
      } catch (error) {
        if (!hasLeft || (error instanceof ServiceFailure && error.isRefusal)) job.orders[index] = { stage: 'unsent' };
        throw error;
      }
    }

    function findSource(from: Order): Promise<string> | string {
      if (from.stage === 'unsent') return place();
      // A task is asked anew even when it had ended: the addresses of results expire.
      if (from.stage === 'accepted') return awaitTask(profile, from.taskId, signal);
      if (from.stage === 'ready') return from.url;
      throw new Error('The order may have been charged, so it is not sent a second time. Generate anew to try again.');
    }

    const source = await findSource(order);
    const stem = join(resultsFolder, job.id, `${job.kind}-${job.id.slice(0, 8)}-${index + 1}`);
    // Closes the connection of a download that is given up.
    const download = new AbortController();
    try {
      const content = await openResult(profile, source, AbortSignal.any([signal, download.signal]));
      const result = await storeResult(stem, job.kind, content);
      job.results.push(result);
    } finally {
      download.abort();
    }
    await advance({ stage: 'stored' });
  }

  async function stop(id: string): Promise<void> {
    const { stopper, ended } = runs.get(id) ?? {};
    stopper?.abort();
    await ended;
  }

  return {
    start,
    stop,
    isRunning: (id: string) => runs.has(id),
    whenEnded: async (id: string) => runs.get(id)?.ended,
    stopAll: () => Promise.all(runs.keys().map(stop)),
  };
}

async function awaitTask(profile: KeyedProfile, taskId: string, signal: AbortSignal): Promise<string> {
  const deadline = Date.now() + LONGEST_WAIT_MS;
  let failures = 0;
  for (let delayMs = FIRST_POLL_MS; Date.now() < deadline; delayMs = Math.min(delayMs * 1.5, LONGEST_POLL_MS)) {
    await sleep(delayMs, undefined, { signal });
    try {
      const source = await askTask(profile, taskId, signal);
      if (source) return source;
      failures = 0;
    } catch (error) {
      failures += 1;
      if (!(error instanceof ServiceFailure && error.isPassing) || failures >= MAX_FAILED_POLLS) throw error;
    }
  }
  throw new Error('The service has not finished after two hours. Resume to go on waiting.');
}

import { once } from 'node:events';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '../../../common/values.ts';
import { getTextLanguage, translate } from '../../base/language/translator.ts';
import { logFailure } from '../../base/log/failures.ts';
import { awaitOutcome, callCourier } from './courier-link.ts';
import { askTask, isWebAddress, openResult, ServiceFailure } from './driver.ts';
import type { Courier, JobStore, Order, StoredJob } from './jobs.ts';
import { storeResult } from './media-files.ts';
import type { KeyedProfile } from './profiles.ts';

const FIRST_POLL_MS = 500;
const LONGEST_POLL_MS = 5_000;
/** Half an hour at least: a line that is gone for minutes is no end of a video that is paid for. */
const MAX_FAILED_POLLS = 360;
const LONGEST_WAIT_MS = 2 * 60 * 60_000;
/** The pause doubles each time: a result is given up after some two minutes. */
const MAX_DOWNLOADS = 9;

/** For orders that an account pays for. */
export interface OrderPolicy {
  /** Where an order goes, which must not break off with the host. */
  findService(): Promise<Pick<KeyedProfile, 'baseUrl' | 'apiKey'>>;
  /** It may have been charged. */
  onOrderAnswered(): void;
}

/** Takes jobs from wherever their orders stand to their results. */
export function createJobRunner(store: JobStore, resultsFolder: string, policy?: OrderPolicy) {
  const runs = new Map<string, { stopper: AbortController; ended: Promise<void> }>();
  /** Orders on their way. They outlive the run that sent them, since their answer is paid for and comes only once. */
  const placements = new Map<string, Promise<void>>();
  const closing = new AbortController();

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
    const answerPath = join(resultsFolder, job.id, `answer-${index + 1}.json`);

    function advance(next: Order): Promise<void> {
      job.orders[index] = next;
      // The last picture may arrive after the person has stopped waiting for it.
      if (job.status === 'interrupted' && job.orders.every(({ stage }) => stage === 'stored')) job.status = 'completed';
      return store.save();
    }

    async function place(): Promise<void> {
      const service = await policy?.findService();
      const { courier, send, dismiss } = await callCourier();
      try {
        await advance({ stage: 'sent', courier });
        closing.signal.throwIfAborted();
      } catch (error) {
        dismiss();
        await advance({ stage: 'unsent' });
        throw error;
      }
      send({
        profile: { ...profile, ...service },
        isManaged: policy !== undefined,
        wish: job,
        files: job.options.files,
        answerPath,
        language: getTextLanguage(),
      });
    }

    async function receive(courier: Courier): Promise<void> {
      const outcome = await awaitOutcome(answerPath, courier, closing.signal);
      policy?.onOrderAnswered();
      if (!outcome) return;
      if ('source' in outcome && !isWebAddress(outcome.source)) await keep(outcome.source, closing.signal);
      else if ('source' in outcome) await advance({ stage: 'ready', url: outcome.source });
      else if ('taskId' in outcome) await advance({ stage: 'accepted', taskId: outcome.taskId });
      else await advance({ stage: outcome.isUnsent ? 'unsent' : 'sent' });
      await rm(answerPath);
      if ('failure' in outcome) throw new Error(outcome.failure);
    }

    async function order(): Promise<void> {
      if (job.orders[index]?.stage === 'unsent') await place();
      const placed = job.orders[index];
      if (placed?.stage === 'sent' && placed.courier) await receive(placed.courier);
    }

    async function keep(source: string, until: AbortSignal): Promise<void> {
      const stem = join(resultsFolder, job.id, `${job.kind}-${job.id.slice(0, 8)}-${index + 1}`);
      // Closes the connection of a download that is given up.
      const download = new AbortController();
      try {
        const content = await openResult(profile, source, AbortSignal.any([until, download.signal]));
        job.results.push(await storeResult(stem, job.kind, content));
      } finally {
        download.abort();
      }
      await advance({ stage: 'stored' });
    }

    /** An agent whose job fails would order, and pay, again. */
    async function download(url: string): Promise<void> {
      for (let count = 1; ; count += 1) {
        try {
          return await keep(url, signal);
        } catch (error) {
          if (!isPassing(error) || count === MAX_DOWNLOADS) throw error;
          await sleep(FIRST_POLL_MS * 2 ** (count - 1), undefined, { signal });
        }
      }
    }

    const key = `${job.id} ${index}`;
    if (!placements.has(key)) {
      placements.set(
        key,
        order().finally(() => placements.delete(key)),
      );
    }
    await Promise.race([placements.get(key), once(signal, 'abort').then(() => signal.throwIfAborted())]);

    const placed = job.orders[index];
    // A task is asked anew even when it had ended: the addresses of results expire.
    if (placed?.stage === 'accepted') await download(await awaitTask(profile, placed.taskId, signal));
    else if (placed?.stage === 'ready') await download(placed.url);
    else if (placed?.stage !== 'stored') {
      throw new Error(translate('settings.media.failures.maybeCharged'));
    }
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
    async stopAll(): Promise<void> {
      const stopped = [...runs.keys()].map(stop);
      closing.abort();
      await Promise.allSettled([...stopped, ...placements.values()]);
      // The end of a job that is no longer among the runs may still be on its way to the disk.
      await Promise.allSettled([store.save()]);
    },
  };
}

const isPassing = (error: unknown) => error instanceof ServiceFailure && error.isPassing;

async function awaitTask(profile: KeyedProfile, taskId: string, signal: AbortSignal): Promise<string> {
  // Counted, because the clock goes on while the machine sleeps, and the result may be there when it wakes.
  let waitedMs = 0;
  let failures = 0;
  for (let delayMs = FIRST_POLL_MS; waitedMs < LONGEST_WAIT_MS; delayMs = Math.min(delayMs * 1.5, LONGEST_POLL_MS)) {
    await sleep(delayMs, undefined, { signal });
    waitedMs += delayMs;
    try {
      const source = await askTask(profile, taskId, signal);
      if (source) return source;
      failures = 0;
    } catch (error) {
      failures += 1;
      if (!isPassing(error) || failures >= MAX_FAILED_POLLS) throw error;
    }
  }
  throw new Error(translate('settings.media.failures.stillWorking'));
}

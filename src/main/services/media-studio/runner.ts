import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { errorMessage } from '../../../common/values.ts';
import { getTextLanguage, translate } from '../../base/language/translator.ts';
import { logFailure } from '../../base/log/failures.ts';
import { WriteFile } from '../../base/storage/json-store.ts';
import { awaitOutcome, callCourier, LONGEST_ERRAND_MS } from './courier-link.ts';
import { awaitTask, insist, isWebAddress, openResult } from './driver.ts';
import type { Courier, JobStore, Order, StoredJob } from './jobs.ts';
import { type ResultContent, storeResult } from './media-files.ts';
import type { KeyedProfile } from './profiles.ts';

/** The service takes no more orders in this minute. */
class LimitReached extends Error {
  pauseMs = 0;
}

/** For orders that an account pays for. */
export interface OrderPolicy {
  /** Where an order goes, which must not break off with the host. */
  findService(): Promise<Pick<KeyedProfile, 'baseUrl' | 'apiKey'>>;
  /** It may have been charged. */
  onOrderAnswered(): void;
}

/** Takes jobs from wherever their orders stand to their results. */
export function createJobRunner(store: JobStore, resultsFolder: string, policy?: OrderPolicy) {
  const runs = new Map<
    string,
    { job: StoredJob; profile: KeyedProfile; stopper: AbortController; ended: Promise<void> }
  >();
  /** Orders on their way. They outlive the run that sent them, since their answer is paid for and comes only once. */
  const placements = new Map<string, Promise<void>>();
  const closing = new AbortController();

  const answerPathOf = ({ id }: StoredJob, index: number) => join(resultsFolder, id, `answer-${index + 1}.json`);

  /** With `isPaidOnly` it orders nothing anew. */
  function start(job: StoredJob, profile: KeyedProfile, isPaidOnly = false): void {
    const stopper = new AbortController();
    const ended = run(job, profile, stopper.signal, isPaidOnly).catch(
      logFailure('[MediaStudio] Failed to save a job:'),
    );
    runs.set(job.id, { job, profile, stopper, ended });
  }

  async function run(job: StoredJob, profile: KeyedProfile, signal: AbortSignal, isPaidOnly: boolean): Promise<void> {
    const isLeftOut = ({ stage }: Order) => isPaidOnly && stage === 'unsent';
    job.status = 'running';
    job.error = undefined;
    const outcomes = await Promise.allSettled(
      job.orders.map(async (order, index) => !isLeftOut(order) && fulfil(job, index, profile, signal, isPaidOnly)),
    );
    const failure = outcomes.find((outcome) => outcome.status === 'rejected');
    if (!failure && !job.orders.some(isLeftOut)) job.status = 'completed';
    else if (!failure || signal.aborted) job.status = 'interrupted';
    else Object.assign(job, { status: 'failed', error: errorMessage(failure.reason) });
    runs.delete(job.id);
    await store.save();
  }

  async function fulfil(
    job: StoredJob,
    index: number,
    profile: KeyedProfile,
    signal: AbortSignal,
    isPaidOnly: boolean,
  ): Promise<void> {
    const answerPath = answerPathOf(job, index);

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
      void send({
        kind: job.kind,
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
      // Nothing more is to come.
      if (!outcome) return advance({ stage: 'sent' });
      if (outcome.charge) job.charges = { ...job.charges, [index]: outcome.charge };
      if ('file' in outcome) {
        await storeContent({ chunks: createReadStream(outcome.file), length: 0 });
        await rm(outcome.file);
      } else if ('source' in outcome && !isWebAddress(outcome.source)) await keep(outcome.source, closing.signal);
      else if ('source' in outcome) await advance({ stage: 'ready', url: outcome.source });
      else if ('taskId' in outcome) await advance({ stage: 'accepted', taskId: outcome.taskId });
      else await advance({ stage: outcome.isUnsent ? 'unsent' : 'sent' });
      await rm(answerPath);
      if (!('failure' in outcome)) return;
      const { failure, pauseMs } = outcome;
      throw pauseMs ? Object.assign(new LimitReached(failure), { pauseMs }) : new Error(failure);
    }

    async function order(): Promise<void> {
      if (job.orders[index]?.stage === 'unsent') await place();
      const placed = job.orders[index];
      if (placed?.stage === 'sent' && placed.courier) await receive(placed.courier);
    }

    /** Where the service takes only so many orders a minute. Who stops waiting meanwhile has ordered nothing. */
    async function orderInTurn(): Promise<void> {
      const key = `${job.id} ${index}`;
      let patienceMs = LONGEST_ERRAND_MS;
      const stopped = once(signal, 'abort').then(() => signal.throwIfAborted());
      for (;;) {
        if (!placements.has(key)) {
          placements.set(
            key,
            order().finally(() => placements.delete(key)),
          );
        }
        try {
          return await Promise.race([placements.get(key), stopped]);
        } catch (error) {
          const mayRepeat = error instanceof LimitReached && !isPaidOnly && error.pauseMs < patienceMs;
          if (!mayRepeat) throw error;
          patienceMs -= error.pauseMs;
          await sleep(error.pauseMs, undefined, { signal });
        }
      }
    }

    async function storeContent(content: ResultContent): Promise<void> {
      const stem = join(resultsFolder, job.id, `${job.kind}-${job.id.slice(0, 8)}-${index + 1}`);
      job.results.push(await storeResult(stem, job.kind, content));
      await advance({ stage: 'stored' });
    }

    async function keep(source: string, until: AbortSignal): Promise<void> {
      // Closes the connection of a download that is given up.
      const download = new AbortController();
      try {
        await storeContent(await openResult(profile, source, AbortSignal.any([until, download.signal])));
      } finally {
        download.abort();
      }
    }

    const download = (url: string) => insist(() => keep(url, signal), signal);

    await orderInTurn();
    const placed = job.orders[index];
    // A task is asked anew even when it had ended: the addresses of results expire.
    if (placed?.stage === 'accepted') await download(await awaitTask(profile, placed.taskId, signal));
    else if (placed?.stage === 'ready') await download(placed.url);
    else if (placed?.stage !== 'stored') {
      throw new Error(translate('settings.media.failures.maybeCharged'));
    }
  }

  /** The link to a result is good for a day at most, and the person may be back later. */
  async function leaveToCouriers(job: StoredJob, profile: KeyedProfile): Promise<void> {
    for (const [index, order] of job.orders.entries()) {
      if (order.stage !== 'accepted' && order.stage !== 'ready') continue;
      const left = order.stage === 'ready' ? { source: order.url } : { taskId: order.taskId };
      const { courier, send } = await callCourier();
      const answerPath = answerPathOf(job, index);
      // Written first, or the task would be forgotten when something ends between the two.
      await WriteFile(answerPath, JSON.stringify(left));
      job.orders[index] = { stage: 'sent', courier };
      await store.save();
      await send({ kind: job.kind, profile, left, answerPath });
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
      const left = [...runs.values()];
      const stopped = [...runs.keys()].map(stop);
      closing.abort();
      await Promise.allSettled([...stopped, ...placements.values()]);
      // An account's key goes with the sign-in.
      const leaving = policy ? [] : left.map(({ job, profile }) => leaveToCouriers(job, profile));
      await Promise.all(leaving).catch(logFailure('[MediaStudio] Failed to leave a result to be fetched:'));
      // The end of a job that is no longer among the runs may still be on its way to the disk.
      await Promise.allSettled([store.save()]);
    },
  };
}

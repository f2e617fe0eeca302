import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MediaJob, MediaProfileDraft, MediaQuote, MediaRequest } from '../../../common/records/media.ts';
import { translate } from '../../base/language/translator.ts';
import { runWithTimeout } from '../../base/launch/time-limit.ts';
import { logFailure } from '../../base/log/failures.ts';
import { listModels } from './driver.ts';
import { parseInput, requestSchema } from './input.ts';
import { describeJob, isLeft, mayArrive, openJobStore, type StoredJob } from './jobs.ts';
import { listPictures, type Reference, readReference, storeAsset } from './media-files.ts';
import { findProfilesInProviders, readProfilesFile } from './profile-sources.ts';
import { type KeyedProfile, openProfileStore, withoutKey } from './profiles.ts';
import { createJobRunner, type OrderPolicy } from './runner.ts';
import { copyToDownloads } from './save.ts';
import { countFrames, findNearestRatio } from './template.ts';

/** An agent that asks for a running job is kept waiting, or it would ask in a tight loop. Clients give up at 60 s. */
const LONGEST_WAIT_MS = 25_000;

/** For a studio whose models an account provides and pays for. */
export interface StudioPolicy extends OrderPolicy {
  /** Fails when the account is no longer signed in. */
  checkSession(): void;
  listProfiles(): Promise<KeyedProfile[]>;
  quote(request: MediaRequest, profile: KeyedProfile): Promise<MediaQuote>;
  /** Asked before a job is made for its price in credits; fails when it may not run. */
  admit(request: MediaRequest, profile: KeyedProfile): Promise<number>;
}

export type MediaStudio = Awaited<ReturnType<typeof createMediaStudio>>;

export async function createMediaStudio(folder: string, policy?: StudioPolicy) {
  const assetsFolder = join(folder, 'assets');
  const [profiles, jobs] = await Promise.all([openProfileStore(folder), openJobStore(folder)]);
  const runner = createJobRunner(jobs, join(folder, 'results'), policy);
  /** By the names that windows gave, until they are among the jobs. */
  const jobsToBe = new Map<string, Promise<MediaJob>>();
  let isDisposed = false;

  const listKeyedProfiles = async () => (policy ? policy.listProfiles() : profiles.list());

  function checkSession(): void {
    if (isDisposed) throw new Error('The media studio is closed');
    policy?.checkSession();
  }

  function getOwnProfiles() {
    if (policy) throw new Error('Models are managed by Orvel Rure');
    return profiles;
  }

  async function requireProfile(id: string): Promise<KeyedProfile> {
    const profile = (await listKeyedProfiles()).find((each) => each.id === id);
    if (!profile) throw new Error(translate('settings.media.failures.noModel'));
    if (!profile.enabled) throw new Error(translate('settings.media.failures.modelOff', { name: profile.name }));
    if (!profile.apiKey) throw new Error(translate('settings.media.failures.modelWithoutKey', { name: profile.name }));
    return profile;
  }

  async function prepare(input: MediaRequest) {
    checkSession();
    const request = parseInput(requestSchema, input);
    return { request, profile: await requireProfile(request.profileId) };
  }

  async function resume(id: string, isPaidOnly = false): Promise<MediaJob> {
    const job = jobs.require(id);
    const profile = await requireProfile(job.profileId);
    checkSession();
    if (job.status !== 'completed' && !runner.isRunning(id)) runner.start(job, profile, isPaidOnly);
    return describeJob(job);
  }

  /** Orders nothing anew. */
  async function fetchPaid(id: string): Promise<void> {
    await resume(id, true).catch(logFailure('[MediaStudio] Failed to fetch what was ordered:'));
  }

  /** `confirmed` is what an agent's user has agreed to. */
  async function generate(input: MediaRequest, confirmed?: { runId: string; credits: number }): Promise<MediaJob> {
    const { request, profile } = await prepare(input);
    const {
      id = randomUUID(),
      profileId,
      prompt,
      conversationId,
      files,
      automaticRatio,
      ratio,
      count,
      ...options
    } = request;
    const references = await Promise.all(files.map(readReference));
    for (const reference of references) checkReference(profile, reference);
    if (profile.kind === 'video') checkFrames(references, countFrames({ model: profile.model, options }));
    const duration = profile.kind === 'video' ? chooseDuration(profile, options.duration) : undefined;
    const estimatedCredits = await policy?.admit(request, profile);
    if (confirmed && estimatedCredits !== undefined && estimatedCredits > confirmed.credits) {
      throw new Error(`The price has risen to ${estimatedCredits} credits. Nothing was charged. Ask for a new quote.`);
    }

    const orderCount = profile.kind === 'video' ? 1 : count;
    const copies = await Promise.all(references.map((reference) => storeAsset(assetsFolder, reference)));
    const job: StoredJob = {
      id,
      kind: profile.kind,
      conversationId,
      profileId,
      model: profile.model,
      prompt,
      ratio: ratio && !automaticRatio ? ratio : findNearestRatio(references.find(({ aspect }) => aspect)?.aspect ?? 1),
      count: orderCount,
      estimatedCredits,
      createdAt: Date.now(),
      status: 'queued',
      results: [],
      managedBinding: confirmed && { runId: confirmed.runId },
      options: { ...options, duration, files: copies },
      // Many services make one picture a request. This way each also arrives, or fails, by itself.
      orders: Array.from({ length: orderCount }, () => ({ stage: 'unsent' })),
    };
    checkSession();
    await jobs.add(job);
    if (!isDisposed) runner.start(job, profile);
    return describeJob(job);
  }

  return {
    checkSession,
    generate,

    /** Whoever asks again under the same name, because the answer was lost on the way, gets the first job. */
    async generateOnce(id: string, make: () => Promise<MediaJob>): Promise<MediaJob> {
      const made = jobs.list().find((job) => job.id === id);
      if (made) return describeJob(made);
      const job = jobsToBe.get(id) ?? make().finally(() => jobsToBe.delete(id));
      jobsToBe.set(id, job);
      return job;
    },

    hasEverHadProfiles: profiles.hasEverBeenWritten,
    /** Windows ask every few seconds, and there may be thousands. */
    jobs: (conversationId?: string) =>
      jobs
        .list()
        .filter((job) => conversationId === undefined || job.conversationId === conversationId)
        .map(describeJob),
    findJob: (id: string) => describeJob(jobs.require(id)),
    whenEnded: runner.whenEnded,
    listProfiles: async () => (await listKeyedProfiles()).map(withoutKey),
    saveProfile: async (draft: MediaProfileDraft) => withoutKey(await getOwnProfiles().save(draft)),
    remove: async (id: string) => getOwnProfiles().remove(id),

    discover: async (form: Pick<MediaProfileDraft, 'id' | 'baseUrl' | 'apiKey'>) =>
      listModels({ baseUrl: form.baseUrl, apiKey: getOwnProfiles().keyFor(form) }),

    /** From a file; without one, from the model providers. */
    async importProfiles(source?: string) {
      const { addMissing } = getOwnProfiles();
      const drafts = source
        ? await readProfilesFile(source)
        : findProfilesInProviders(await ipcBridge.mode.listProviders.invoke());
      return (await addMissing(drafts)).map(withoutKey);
    },

    async quote(input: MediaRequest): Promise<MediaQuote | null> {
      const { request, profile } = await prepare(input);
      return policy ? policy.quote(request, profile) : null;
    },

    resume: (id: string) => resume(id),

    /** What was ordered when the application ended. */
    async fetchLeftJobs(): Promise<void> {
      await Promise.all(
        jobs
          .list()
          .filter(isLeft)
          .map(({ id }) => fetchPaid(id)),
      );
    },

    /** For an agent that asks for a job, since no window offers to resume it. */
    async follow(id: string): Promise<void> {
      const { status, orders } = jobs.require(id);
      // Where nothing is left to fetch, the agent must read why it has failed.
      if (status === 'interrupted' || (status === 'failed' && orders.some(mayArrive))) await fetchPaid(id);
      await runWithTimeout(runner.whenEnded(id), LONGEST_WAIT_MS, () => {});
    },

    /** Stops waiting. What the service has accepted it goes on with, and `resume` can still fetch it. */
    async cancel(id: string): Promise<MediaJob> {
      const job = jobs.require(id);
      await runner.stop(id);
      return describeJob(job);
    },

    /** Where the results of an agent's job were copied to. */
    async noteExports(id: string, exports: { path: string; checksum: string }[]): Promise<void> {
      const { managedBinding } = jobs.require(id);
      if (managedBinding) managedBinding.exports = exports;
      await jobs.save();
    },

    async download(id: string, index: number): Promise<string> {
      const result = jobs.require(id).results[index];
      if (!result) throw new Error('This task has no such result');
      return copyToDownloads(result.path);
    },

    /** The uploaded and the generated pictures, newest first. */
    async assets(): Promise<{ path: string }[]> {
      const generated = jobs
        .list()
        .flatMap(({ kind, results, createdAt }) =>
          kind === 'image' ? results.map((one) => ({ ...one, createdAt })) : [],
        );
      const all = [...generated, ...(await listPictures(assetsFolder))];
      return all.sort((a, b) => b.createdAt - a.createdAt).map(({ path }) => ({ path }));
    },

    async importAssets(paths: readonly string[]): Promise<{ path: string }[]> {
      const assets = [];
      for (const path of paths) assets.push({ path: await storeAsset(assetsFolder, await readReference(path)) });
      return assets;
    },

    async dispose(): Promise<void> {
      isDisposed = true;
      await runner.stopAll();
    },
  };
}

function checkReference(profile: KeyedProfile, { kind }: Reference): void {
  const { supportsReferenceImage: image, supportsReferenceVideo: video, supportsReferenceAudio: audio } = profile;
  if (!{ image, video, audio }[kind]) throw new Error(`The model "${profile.name}" takes no ${kind} as a reference`);
}

function checkFrames(references: Reference[], count = Infinity): void {
  const areFrames = references.length <= count && references.every(({ kind }) => kind === 'image');
  if (areFrames || count === Infinity) return;
  throw new Error(translate(`settings.media.failures.${count === 1 ? 'onlyFirstFrame' : 'onlyFrames'}`));
}

function chooseDuration({ name, durationRange: [least, most] }: KeyedProfile, wished = least): number {
  if (wished < least || wished > most) throw new Error(`The model "${name}" makes ${least} to ${most} seconds`);
  return wished;
}

import { join } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MediaRequest, OptimizedPrompt, PromptRequest } from '../../../common/records/media.ts';
import type { Preferences } from '../../backend/preferences/preferences.ts';
import { provideOk } from '../../base/bridge/ok-answer.ts';
import { onFirstUse } from '../../base/launch/on-first-use.ts';
import { getDataPath } from '../../base/platform/folders.ts';
import type { MediaStudio } from './studio.ts';

const loadSaving = () => import('./save.ts');
const loadOptimizer = () => import('./optimize.ts');

/** In the account edition it takes the place of the person's own studio. */
interface ManagedStudio {
  getStudio(): Promise<MediaStudio>;
  optimize(request: PromptRequest): Promise<OptimizedPrompt>;
  checkSession(): void;
  stop(): Promise<void>;
}

/** Answers the calls of the media studio, of which nothing is loaded before the first. */
export function provideMediaStudio(preferences: Pick<Preferences, 'readLanguage'>, managed?: ManagedStudio) {
  const calls = ipcBridge.mediaStudio;
  const getFolder = () => join(getDataPath(), 'media-studio');
  const toolSession = new AbortController();

  const ownStudio = onFirstUse(async () => {
    const made = await (await import('./studio.ts')).createMediaStudio(getFolder());
    // Only ever once: models that the person has deleted must not come back.
    if (!made.hasEverHadProfiles) {
      await made.importProfiles().catch(() => {
        // A courtesy. The person can still import or add models.
      });
    }
    await made.fetchLeftJobs();
    return made;
  });
  const studio = managed ? { get: managed.getStudio } : ownStudio;
  const optimize = managed?.optimize ?? (async (request) => (await loadOptimizer()).optimizeWithSkills(request));
  const relay = onFirstUse(async () => {
    const { createReasoningRelay } = await import('./reasoning-relay.ts');
    return createReasoningRelay(getFolder(), () => ipcBridge.mode.listProviders.invoke());
  });

  /** For calls whose failures are told in the person's language. */
  async function getTellingStudio(): Promise<MediaStudio> {
    const { switchLanguage } = await import('../../base/language/translator.ts');
    await switchLanguage(await preferences.readLanguage());
    return studio.get();
  }

  async function generate(request: MediaRequest) {
    const studio = await getTellingStudio();
    return request.id ? studio.generateOnce(request.id, () => make(studio, request)) : make(studio, request);
  }

  async function make({ quote, listProfiles, generate }: MediaStudio, request: MediaRequest) {
    if (!request.skillNames?.length) return generate(request);
    await quote(request);
    const kind = (await listProfiles()).find(({ id }) => id === request.profileId)?.kind ?? 'image';
    const language = await preferences.readLanguage();
    const { prompt } = await optimize({ ...request, kind, language });
    return generate({ ...request, prompt });
  }

  provideOk(calls.generate, generate);
  provideOk(calls.quote, async (request) => (await studio.get()).quote(request));
  provideOk(calls.jobs, async (wish) => (await studio.get()).jobs(wish?.conversationId));
  provideOk(calls.cancel, async ({ id }) => (await studio.get()).cancel(id));
  provideOk(calls.resume, async ({ id }) => (await getTellingStudio()).resume(id));
  provideOk(calls.download, async ({ id, index }) => (await studio.get()).download(id, index));
  provideOk(calls.assets, async () => (await studio.get()).assets());
  provideOk(calls.importAssets, async ({ paths }) => (await studio.get()).importAssets(paths));
  provideOk(calls.profiles, async () => (await studio.get()).listProfiles());
  provideOk(calls.saveProfile, async (draft) => (await getTellingStudio()).saveProfile(draft));
  provideOk(calls.importProfiles, async ({ source }) => (await studio.get()).importProfiles(source));
  provideOk(calls.removeProfile, async ({ id }) => (await studio.get()).remove(id));
  provideOk(calls.discover, async (form) => (await getTellingStudio()).discover(form));
  provideOk(calls.optimizePrompt, optimize);
  provideOk(calls.preview, async ({ path }) => (await loadSaving()).previewImage(path));
  provideOk(calls.saveAs, async ({ source, name }) => (await loadSaving()).saveMediaAs(source, name));
  provideOk(calls.saveMany, async ({ sources }) => (await loadSaving()).saveManyMedia(sources));
  provideOk(calls.reasoning, async ({ model, effort }) => {
    managed?.checkSession();
    return managed ? model : (await relay.get()).set(model, effort);
  });

  return {
    /** For when the backend is ready. Never rejects. */
    async offerTools(): Promise<void> {
      // These tools generate without a quote. The backend has the account's own.
      if (managed) return;
      try {
        const { registerMediaTools } = await import('./tool-listener.ts');
        await registerMediaTools(studio.get, getFolder(), toolSession.signal);
        const { hasLeftJobs } = await import('./jobs.ts');
        if (await hasLeftJobs(getFolder())) await studio.get();
      } catch (error) {
        if (!toolSession.signal.aborted) console.warn('[MediaStudio]', error);
      }
    },
    async stop(): Promise<void> {
      toolSession.abort();
      await managed?.stop();
      await (await ownStudio.peek())?.dispose();
      await (await relay.peek())?.stop();
    },
  };
}

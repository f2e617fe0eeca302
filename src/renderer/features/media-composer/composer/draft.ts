import type { MediaKind, MediaProfile, MediaRequest } from '../../../../common/records/media.ts';
import { fieldsOf, textOf, textsOf } from '../../../../common/values.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import { createWrittenStore } from '../../../base/platform/written-store.ts';
import { createStore, useStore } from '../../../base/react/store.ts';
import { clamp } from '../../../base/values/clamp.ts';

export const AUTO = 'auto';

export interface MediaDraft {
  prompt: string;
  /** Paths among the studio's assets and results. */
  files: string[];
  /** Of another composer, whose pictures were attached once. Who removes one of those does not want it again. */
  takenFiles: string[];
  skillNames: string[];
  /** The order that left last, as JSON, until its job is known. See `orderMedia`. */
  outgoing?: { id: string; request: string };
}

export interface MediaOptions {
  profileId?: string;
  ratio: string;
  resolution: string;
  count: number;
  duration: number;
  generateAudio: boolean;
  cameraFixed: boolean;
  referenceMode: NonNullable<MediaRequest['referenceMode']>;
}

export const EMPTY_MEDIA_DRAFT: MediaDraft = { prompt: '', files: [], takenFiles: [], skillNames: [] };
const IMAGE_OPTIONS: MediaOptions = {
  ratio: AUTO,
  resolution: AUTO,
  count: 1,
  duration: 5,
  generateAudio: false,
  cameraFixed: false,
  referenceMode: AUTO,
};

// Both outlive the composer: for who leaves to add a model, and from the home page into the new conversation.
const drafts = createWrittenStore<Record<string, MediaDraft>>('orvel.media-drafts', (left) =>
  Object.fromEntries(Object.entries(fieldsOf(left)).map(([key, draft]) => [key, readMediaDraft(draft)])),
);
const options = createStore<Record<MediaKind, MediaOptions>>({
  image: IMAGE_OPTIONS,
  video: { ...IMAGE_OPTIONS, ratio: '16:9', resolution: '720P' },
});
onSignOut(
  () => drafts.set({}),
  () => Object.values(drafts.get()).some(({ prompt }) => prompt.trim()),
);

export function readMediaDraft(value: unknown): MediaDraft {
  const { prompt, files, takenFiles, skillNames, outgoing } = fieldsOf(value);
  const { id, request } = fieldsOf(outgoing);
  return {
    prompt: textOf(prompt) ?? '',
    files: textsOf(files),
    takenFiles: textsOf(takenFiles),
    skillNames: textsOf(skillNames),
    outgoing: typeof id === 'string' && typeof request === 'string' ? { id, request } : undefined,
  };
}

export const getMediaDraft = (key: string) => drafts.get()[key] ?? EMPTY_MEDIA_DRAFT;
export const setMediaDraft = (key: string, draft: MediaDraft) => drafts.update((all) => ({ ...all, [key]: draft }));
export const subscribeToMediaDrafts = drafts.subscribe;
export const useMediaDraft = (key: string) => useStore(drafts, (all) => all[key] ?? EMPTY_MEDIA_DRAFT);
export const getMediaOptions = (kind: MediaKind) => options.get()[kind];
export const useMediaOptions = (kind: MediaKind) => useStore(options, (all) => all[kind]);

export function changeMediaDraft(key: string, changes: Partial<MediaDraft>): void {
  drafts.update((all) => ({ ...all, [key]: { ...getMediaDraft(key), ...changes } }));
}

export function changeMediaOptions(kind: MediaKind, changes: Partial<MediaOptions>): void {
  options.update((all) => ({ ...all, [kind]: { ...all[kind], ...changes } }));
}

export function buildMediaRequest(profile: MediaProfile, draft: MediaDraft, chosen: MediaOptions): MediaRequest {
  const { ratio, resolution, count, duration, generateAudio, cameraFixed, referenceMode } = chosen;
  const ofVideo = { duration: clamp(duration, ...profile.durationRange), generateAudio, cameraFixed, referenceMode };
  const { files, skillNames } = draft;
  return {
    files,
    skillNames,
    profileId: profile.id,
    prompt: draft.prompt.trim(),
    automaticRatio: ratio === AUTO,
    ratio: ratio === AUTO ? undefined : ratio,
    resolution: resolution === AUTO ? undefined : resolution,
    ...(profile.kind === 'video' ? { count: 1, ...ofVideo } : { count }),
  };
}

import type { MediaKind, MediaProfile, MediaRequest } from '../../../common/records/media.ts';
import { fieldsOf, parseJson, textOf, textsOf } from '../../../common/values.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { createWrittenStore } from '../../base/platform/written-store.ts';
import { useStore } from '../../base/react/store.ts';
import { clamp } from '../../base/values/clamp.ts';
import { getSendBoxDraft, updateSendBoxDraft, useSendBoxDraft } from '../composer/drafts.ts';

export const AUTO = 'auto';

export interface MediaDraft extends StoredDraft {
  /** It stands among the composers' drafts: a new chat has one text, whichever composer shows it. */
  prompt: string;
}

interface StoredDraft {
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

const EMPTY_DRAFT: StoredDraft = { files: [], takenFiles: [], skillNames: [] };
const IMAGE_OPTIONS: MediaOptions = {
  ratio: AUTO,
  resolution: AUTO,
  count: 1,
  duration: 5,
  generateAudio: false,
  cameraFixed: false,
  referenceMode: AUTO,
};
const USUAL_OPTIONS: Record<MediaKind, MediaOptions> = {
  image: IMAGE_OPTIONS,
  video: { ...IMAGE_OPTIONS, ratio: '16:9', resolution: '720P' },
};
const REFERENCE_MODES = [AUTO, 'first_frame', 'first_last'] as const;

// Both outlive the composer: for who leaves to add a model, and from the home page into the new conversation.
const drafts = createWrittenStore<Record<string, StoredDraft>>('orvel.media-drafts', (left) =>
  Object.fromEntries(Object.entries(fieldsOf(left)).map(([key, draft]) => [key, readDraft(key, draft)])),
);
// An order whose answer was lost is known again by them, and paid for once.
const options = createWrittenStore<Record<MediaKind, MediaOptions>>('orvel.media-options', (left) => ({
  image: readOptions(fieldsOf(left).image, USUAL_OPTIONS.image),
  video: readOptions(fieldsOf(left).video, USUAL_OPTIONS.video),
}));
onSignOut(() => {
  drafts.set({});
  options.set(USUAL_OPTIONS);
});

function readDraft(key: string, value: unknown): StoredDraft {
  const { prompt, files, takenFiles, skillNames, outgoing } = fieldsOf(value);
  const { id, request } = fieldsOf(outgoing);
  // A former version kept the words of a conversation here. Those of the home page lay under a kind, and elsewhere, too.
  const words = key === 'image' || key === 'video' ? undefined : textOf(prompt);
  if (words) updateSendBoxDraft(key, ({ content }) => ({ content: content || words }));
  return {
    files: textsOf(files),
    takenFiles: textsOf(takenFiles),
    skillNames: textsOf(skillNames),
    outgoing: typeof id === 'string' && typeof request === 'string' ? { id, request } : undefined,
  };
}

/** Whether an order for so many pictures may be given again, as its answer was lost. */
function isForRepeating(number: number): boolean {
  return Object.entries(drafts.get()).some(([key, { outgoing }]) => {
    const { prompt, count } = fieldsOf(parseJson(outgoing?.request ?? ''));
    return count === number && prompt === getMediaDraft(key).prompt.trim();
  });
}

function readOptions(value: unknown, usual: MediaOptions): MediaOptions {
  const left = fieldsOf(value);
  return {
    profileId: textOf(left.profileId),
    ratio: textOf(left.ratio) ?? usual.ratio,
    resolution: textOf(left.resolution) ?? usual.resolution,
    // Who wanted four pictures once need not want four of the next one, and pay for them.
    count: isForRepeating(Number(left.count)) ? Number(left.count) : usual.count,
    duration: Number(left.duration) || usual.duration,
    generateAudio: left.generateAudio === true,
    cameraFixed: left.cameraFixed === true,
    referenceMode: REFERENCE_MODES.find((mode) => mode === left.referenceMode) ?? usual.referenceMode,
  };
}

export function getMediaDraft(key: string): MediaDraft {
  return { ...(drafts.get()[key] ?? EMPTY_DRAFT), prompt: getSendBoxDraft(key).content };
}

export function useMediaDraft(key: string): MediaDraft {
  const { content: prompt } = useSendBoxDraft(key);
  return { ...useStore(drafts, (all) => all[key] ?? EMPTY_DRAFT), prompt };
}

export const getMediaOptions = (kind: MediaKind) => options.get()[kind];
export const useMediaOptions = (kind: MediaKind) => useStore(options, (all) => all[kind]);

export function changeMediaDraft(key: string, { prompt, ...changes }: Partial<MediaDraft>): void {
  if (prompt !== undefined) updateSendBoxDraft(key, () => ({ content: prompt }));
  drafts.update((all) => ({ ...all, [key]: { ...(all[key] ?? EMPTY_DRAFT), ...changes } }));
}

export const hasReferences = (key: string) => getMediaDraft(key).files.length > 0;

/** All but its words, and to another one when that is named. */
export function dropMediaDraft(key: string, heirKey?: string): void {
  drafts.update(({ [key]: draft, ...others }) => (draft && heirKey ? { ...others, [heirKey]: draft } : others));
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

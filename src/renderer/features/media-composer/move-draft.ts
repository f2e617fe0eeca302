import type { MediaKind } from '../../../common/records/media.ts';
import {
  changeMediaDraft,
  EMPTY_MEDIA_DRAFT,
  getMediaDraft,
  readMediaDraft,
  setMediaDraft,
  subscribeToMediaDrafts,
} from './composer/draft.ts';

const KINDS: MediaKind[] = ['image', 'video'];

/** Tells of each change of what the home page's composer holds. */
export function followFirstPrompt(kind: MediaKind, listener: (prompt: string) => void): () => void {
  return subscribeToMediaDrafts(() => listener(getMediaDraft(kind).prompt));
}

export const hasFirstReferences = () => KINDS.some((kind) => getMediaDraft(kind).files.length > 0);

export function clearFirstDrafts(): void {
  for (const kind of KINDS) setMediaDraft(kind, EMPTY_MEDIA_DRAFT);
}

export const getFirstDrafts = () => KINDS.map(getMediaDraft);

export function setFirstDrafts(drafts: readonly unknown[]): void {
  for (const [index, kind] of KINDS.entries()) setMediaDraft(kind, readMediaDraft(drafts[index]));
}

/** From the home page into the conversation that it began, which keeps the words until their job is known. */
export function moveDraftIntoConversation(kind: MediaKind, conversationId: string): void {
  changeMediaDraft(conversationId, getMediaDraft(kind));
  changeMediaDraft(kind, EMPTY_MEDIA_DRAFT);
}

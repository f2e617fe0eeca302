import type { MediaKind } from '../../../common/records/media.ts';
import { changeMediaDraft, EMPTY_MEDIA_DRAFT, getMediaDraft } from './composer/draft.ts';

/** For who turns from the studio to an assistant that chats. */
export const getFirstPrompt = (kind: MediaKind) => getMediaDraft(kind).prompt;

/** From the home page into the conversation whose first job could not start, so that nobody types it again. */
export function moveDraftIntoConversation(kind: MediaKind, conversationId: string): void {
  changeMediaDraft(conversationId, getMediaDraft(kind));
  changeMediaDraft(kind, EMPTY_MEDIA_DRAFT);
}

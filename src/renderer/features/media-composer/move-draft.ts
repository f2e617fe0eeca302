import type { MediaKind } from '../../../common/records/media.ts';
import { changeMediaDraft, EMPTY_MEDIA_DRAFT, getMediaDraft } from './composer/draft.ts';

/** From the home page into the conversation whose first job could not start, so that nobody types it again. */
export function moveDraftIntoConversation(kind: MediaKind, conversationId: string): void {
  changeMediaDraft(conversationId, getMediaDraft(kind));
  changeMediaDraft(kind, EMPTY_MEDIA_DRAFT);
}

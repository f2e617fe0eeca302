/*
 * Reads a conversation's stored messages over the IPC bridge, either one page at a time or as a
 * whole. The full read walks backwards, handing each page's oldest cursor to the next request.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ChatMessage, MessagePage, MessagePageQuery } from '../../../common/records/message.ts';

export const DEFAULT_MESSAGE_PAGE_SIZE = 50;
export const FULL_HISTORY_PAGE_SIZE = 200;

export interface MessagePageOptions {
  limit?: number;
  before?: string;
  after?: string;
  anchorMessageId?: string;
  contentMode?: MessagePageQuery['content_mode'];
}

/** Without a cursor or an anchor, the newest page. */
export function fetchMessagePage(conversationId: string, options: MessagePageOptions = {}): Promise<MessagePage> {
  // An empty cursor or anchor is sent as undefined, as if it had not been given.
  return ipcBridge.database.getConversationMessages.invoke({
    conversation_id: conversationId,
    limit: options.limit ?? DEFAULT_MESSAGE_PAGE_SIZE,
    before: options.before || undefined,
    after: options.after || undefined,
    anchor_message_id: options.anchorMessageId || undefined,
    content_mode: options.contentMode ?? 'compact',
  });
}

/** Every stored row, oldest first. */
export async function fetchAllConversationMessages(
  conversationId: string,
  options: Pick<MessagePageOptions, 'limit' | 'contentMode'> & { signal?: AbortSignal } = {},
): Promise<ChatMessage[]> {
  const { limit = FULL_HISTORY_PAGE_SIZE, contentMode = 'full', signal } = options;
  const pages: ChatMessage[][] = [];
  let before: string | undefined;
  do {
    // Checked between pages only: an abort does not cut short a request that is under way.
    signal?.throwIfAborted();
    const page = await fetchMessagePage(conversationId, { limit, contentMode, before });
    // Pages come newest first, so each goes in front: 450 rows arrive as 200, 200 and 50.
    pages.unshift(page.items);
    // A missing cursor must end the loop too, since a request without one would fetch the newest
    // page again.
    before = (page.has_more_before && page.oldest_cursor) || undefined;
  } while (before);
  return pages.flat();
}

/*
 * Describes the calls that read stored conversations and messages, page by page or by search, and
 * those that list sessions to mention. Wire conversations inside a page are converted one by one
 * while the rest of the page, such as its cursors, is kept.
 */
import { httpGet } from '../backend-client/descriptors.ts';
import { formQuery, path, uriQuery } from '../backend-client/path.ts';
import { withResponseMap } from '../bridge/endpoints.ts';
import {
  type ApiConversation,
  type ConversationPage,
  fromApiConversation,
  type MentionableConversation,
} from '../records/conversation.ts';
import type {
  ChatMessage,
  ChatMessageKind,
  MessagePage,
  MessagePageQuery,
  MessageSearchPage,
} from '../records/message.ts';
import { backendEvent } from './emitters.ts';
import type { In } from './params.ts';

/**
 * Both are optional and are left out of the query when undefined, but a limit of 0 is sent as
 * limit=0.
 */
type Paging = { cursor?: string; limit?: number };

const atMessages = ({ conversation_id }: In) => path`/api/conversations/${conversation_id}/messages`;

/**
 * The page maps call items.map without a guard, so an answer must hold an items array, if only an
 * empty one. searchConversationMessages fills in its paging: a keyword x alone asks for
 * keyword=x&page=1&page_size=50.
 */
export const database = {
  getConversationMessages: httpGet<MessagePage, In<MessagePageQuery>>(
    ({ limit, before, after, anchor_message_id, content_mode, ...params }) =>
      atMessages(params) + formQuery({ limit, before, after, anchor_message_id, content_mode }),
  ),
  getConversationMessage: httpGet<ChatMessage, In<{ message_id: string }>>(
    (params) => atMessages(params) + path`/${params.message_id}`,
    { silentStatuses: [404] },
  ),
  getLatestConversationMessageOfType: httpGet<ChatMessage | null, In<{ type: ChatMessageKind }>>(
    (params) => `${atMessages(params)}/latest${uriQuery({ type: params.type })}`,
  ),
  getUserConversations: withResponseMap(
    httpGet<ConversationPage<ApiConversation>, Paging>(
      ({ cursor, limit }) => `/api/conversations${formQuery({ cursor, limit })}`,
    ),
    (page): ConversationPage => ({ ...page, items: page.items.map(fromApiConversation) }),
  ),
  searchConversationMessages: withResponseMap(
    httpGet<MessageSearchPage<ApiConversation>, { keyword: string; page?: number; page_size?: number }>(
      ({ keyword, page = 1, page_size = 50 }) => `/api/messages/search${uriQuery({ keyword, page, page_size })}`,
    ),
    (page): MessageSearchPage => ({
      ...page,
      items: page.items.map((hit) => ({ ...hit, conversation: fromApiConversation(hit.conversation) })),
    }),
  ),
};

/**
 * To read on, a caller passes next_cursor back as cursor with the same filters.
 */
export const sessionMention = {
  list: httpGet<
    { items: MentionableConversation[]; next_cursor?: string | null },
    Paging & { current_conversation_id: string; q?: string; project_id?: string; id?: string }
  >(
    ({ current_conversation_id, q, project_id, limit, cursor, id }) =>
      `/api/session-messages/mentionable${formQuery({ current_conversation_id, q, project_id, limit, cursor, id })}`,
  ),
};

export const sessionMessage = {
  rateLimited: backendEvent('sessionMessage.rateLimited'),
};

import { z } from 'zod';
import type { ApiConversation } from '../../../common/records/conversation.ts';
import { type Route, route } from '../../base/http/route.ts';
import type { MessageService } from './service.ts';

const MAX_PAGE_ROWS = 1000;

const count = z.coerce.number().int().nonnegative();

const pageQuery = z
  .object({
    limit: count.default(50).transform((limit) => Math.min(limit, MAX_PAGE_ROWS)),
    before: count.optional(),
    after: count.optional(),
    anchor_message_id: z.string().optional(),
    content_mode: z.enum(['compact', 'full']).default('full'),
  })
  .refine(
    ({ before, after, anchor_message_id }) =>
      [before, after, anchor_message_id].filter((place) => place !== undefined).length <= 1,
    'Give only one of before, after and anchor_message_id',
  );

const searchQuery = z.object({
  keyword: z.string(),
  page: z.coerce.number().int().nonnegative().max(1_000_000).default(0),
  page_size: z.coerce.number().int().positive().max(MAX_PAGE_ROWS).default(50),
});

export function messageRoutes(
  messages: MessageService,
  findConversation: (id: string) => ApiConversation | undefined,
): Route[] {
  return [
    route('GET', '/api/messages/search', { query: searchQuery }, ({ query: { keyword, page, page_size } }) => {
      const hits = messages.search(keyword, page * page_size, page_size + 1);
      const items = hits.slice(0, page_size).map(({ row, preview }) => ({
        conversation: findConversation(row.conversation_id),
        message_id: row.id,
        message_type: row.type,
        message_created_at: row.created_at,
        preview_text: preview,
      }));
      return { items, page, page_size, has_more: hits.length > page_size };
    }),
    route('GET', '/api/conversations/:id/messages', { query: pageQuery }, ({ params, query }) =>
      messages.page(params.id, query),
    ),
    route(
      'GET',
      '/api/conversations/:id/messages/latest',
      { query: z.object({ type: z.string() }) },
      ({ params, query }) => messages.latest(params.id, query.type) ?? null,
    ),
    route('GET', '/api/conversations/:id/messages/:messageId', {}, ({ params }) =>
      messages.get(params.id, params.messageId),
    ),
  ];
}

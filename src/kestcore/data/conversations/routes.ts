/*
 * Maps the HTTP routes for conversations onto the service. A route that takes a query or a body
 * names the schema for it, and its handler passes the parsed values on. The list alone builds its
 * own answer, because its items arrive as encoded JSON.
 */
import { z } from 'zod';
import { RawAnswer, type Route, route, sendJsonText } from '../../base/http/route.ts';
import type { ProjectService } from '../projects/service.ts';
import { cursorSchema } from './cursor.ts';
import { creationSchema, updateSchema } from './schemas.ts';
import type { Conversations, EncodedPage } from './service.ts';

/**
 * Query values arrive as text, so `limit` is converted first: "20" becomes 20, while "0" and "2.5"
 * are refused.
 */
const listQuery = z.object({ cursor: cursorSchema, limit: z.coerce.number().int().positive().default(50) });
const cloneBody = z.object({ conversation: creationSchema });
const workspaceQuery = z.object({ path: z.string().default('.'), search: z.string().optional() });

export function conversationRoutes(conversations: Conversations, projects: ProjectService): Route[] {
  return [
    route('GET', '/api/conversations', { query: listQuery }, ({ query }) =>
      answerList(conversations.list(query.cursor, query.limit)),
    ),
    route('POST', '/api/conversations', { body: creationSchema }, ({ body }) => conversations.create(body)),
    route('POST', '/api/conversations/clone', { body: cloneBody }, ({ body }) =>
      conversations.clone(body.conversation),
    ),
    route('GET', '/api/conversations/:id', {}, ({ params }) => conversations.get(params.id)),
    route('PATCH', '/api/conversations/:id', { body: updateSchema }, ({ params, body }) =>
      conversations.update(params.id, body),
    ),
    route('DELETE', '/api/conversations/:id', {}, ({ params }) => conversations.remove(params.id).then(() => true)),
    route('GET', '/api/conversations/:id/associated', {}, ({ params }) => conversations.listAssociated(params.id)),
    route('GET', '/api/conversations/:id/workspace', { query: workspaceQuery }, ({ params, query }) =>
      projects.listEntries(conversations.projectOf(params.id), query.path, query.search),
    ),
  ];
}

/**
 * Puts the envelope around the items as bytes, so that the records need not be parsed and encoded
 * again. The closing `]}}` ends the array, `data` and the answer; without items the array is
 * simply empty.
 */
function answerList({ items, nextCursor }: EncodedPage): RawAnswer {
  const head = `{"data":{"has_more":${nextCursor !== undefined},"next_cursor":${JSON.stringify(nextCursor ?? null)},"items":[`;
  const body = Buffer.concat([Buffer.from(head), items, Buffer.from(']}}')]);
  return new RawAnswer((response) => sendJsonText(response, 200, body));
}

/*
 * Connects the sidebar's HTTP routes to its service. Query strings are parsed into typed values
 * here, with defaults for the limit and the flags, so the service gets numbers, booleans and a
 * decoded cursor. Archiving and unarchiving share one service method and differ in the boolean
 * they pass.
 */
import { z } from 'zod';
import { type Route, route } from '../../base/http/route.ts';
import { cursorSchema } from '../conversations/service.ts';
import type { SidebarService } from './service.ts';

/**
 * Reads the word itself, so `archived=false` means false; coercing to a boolean would make true of
 * any text that is not empty.
 */
const flag = z.stringbool().default(false);
/**
 * Query values arrive as text, so `5` becomes the number 5, while `0`, `-1` and `1.5` are refused.
 * A missing value gives 20.
 */
const limit = z.coerce.number().int().positive().default(20);
const text = z.string().optional();

const groupsQuery = z.object({ limit, archived: flag });
const itemsQuery = groupsQuery.extend({ scope: z.string(), cursor: cursorSchema });
const mentionQuery = z.object({
  current_conversation_id: text,
  q: text,
  project_id: text,
  id: text,
  cursor: cursorSchema,
  limit,
});

/**
 * Two of the delete routes call `removeAllArchived`, and only the id tells them apart: without
 * one, the archive of every project goes, and that of the teams too.
 */
export function sidebarRoutes(sidebar: SidebarService): Route[] {
  return [
    route('GET', '/api/sidebar', { query: groupsQuery }, ({ query }) => ({
      groups: sidebar.listGroups(query.archived, query.limit),
    })),
    route('GET', '/api/sidebar/items', { query: itemsQuery }, ({ query }) =>
      sidebar.listItems(query.scope, query.archived, query.cursor, query.limit),
    ),
    route('POST', '/api/sidebar/conversation/:id/archive', {}, ({ params }) => sidebar.setArchived(params.id, true)),
    route('POST', '/api/sidebar/conversation/:id/unarchive', {}, ({ params }) => sidebar.setArchived(params.id, false)),
    route('POST', '/api/sidebar/project/:id/archive', {}, ({ params }) => sidebar.setProjectArchived(params.id, true)),
    route('POST', '/api/sidebar/project/:id/unarchive', {}, ({ params }) =>
      sidebar.setProjectArchived(params.id, false),
    ),
    route('DELETE', '/api/sidebar/project/:id', { query: z.object({ dry_run: flag }) }, ({ params, query }) =>
      sidebar.removeProject(params.id, query.dry_run),
    ),
    route('DELETE', '/api/sidebar/archived', {}, () => sidebar.removeAllArchived()),
    route('DELETE', '/api/sidebar/archived/project/:id', {}, ({ params }) => sidebar.removeAllArchived(params.id)),
    route('DELETE', '/api/sidebar/archived/conversation/:id', {}, ({ params }) => sidebar.removeArchived(params.id)),
    route('GET', '/api/session-messages/mentionable', { query: mentionQuery }, ({ query }) =>
      sidebar.listMentionable(query, query.cursor, query.limit),
    ),
  ];
}

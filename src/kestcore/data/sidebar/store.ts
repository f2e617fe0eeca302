/*
 * Holds the SQL that selects conversations for the sidebar, the archive and mentions; it only
 * reads. The columns serve to filter and sort, while full conversations are decoded from the JSON
 * in `record`. Paged queries share one condition for place and order, so a cursor means the same
 * in both.
 */
import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { Database } from '../../base/database/database.ts';
import type { Place } from '../conversations/service.ts';

/**
 * A field left out is bound as null, and `coalesce` then compares the column with itself. The
 * current conversation is excluded with `IS NOT`, because `<>` against null would drop every row.
 * The search text is lowercased to suit `folded_name` and matched by `instr`, which knows no
 * wildcards.
 */
export interface MentionFilter {
  current_conversation_id?: string;
  q?: string;
  project_id?: string;
  id?: string;
}

/**
 * Compares time first and id second, so that rows with the same time are neither skipped nor
 * repeated between pages. The cursor's own row is excluded. The parameter is named `:beforeId`
 * because the mention query already uses `:id` as a filter.
 */
const NEWEST_FIRST = `(modified_at, id) < (:modifiedAt, :beforeId) ORDER BY modified_at DESC, id DESC LIMIT :limit`;

/**
 * In the order of the scopes a comparison counts as 0 or 1 and 0 sorts first: `pinned` gives 0, 0,
 * a project 1, 0 and `chats` 1, 1. The latest activity thus decides only among projects.
 */
export function createSidebarStore({ sql }: Database) {
  return {
    /** Pinned, then the projects by their latest activity, then the loose chats. */
    listScopes: (isArchived: boolean) =>
      sql<{ key: string; project_id: string }>(
        `SELECT sidebar_scope AS key, project_id FROM conversations WHERE (archived_at IS NOT NULL) = ?
           AND sidebar_scope <> 'team'
         GROUP BY sidebar_scope ORDER BY key <> 'pinned', key = 'chats', max(modified_at) DESC`,
      ).all(Number(isArchived)),

    listInScope: (scope: string, isArchived: boolean, { modifiedAt, id: beforeId }: Place, limit: number) =>
      sql<{ record: string }>(
        `SELECT record FROM conversations
         WHERE sidebar_scope = :scope AND (archived_at IS NOT NULL) = :isArchived AND ${NEWEST_FIRST}`,
      )
        .all({ scope, isArchived: Number(isArchived), modifiedAt, beforeId, limit })
        .map(decode),

    listMentionable: (filter: MentionFilter, { modifiedAt, id: beforeId }: Place, limit: number) =>
      sql<{ record: string }>(
        `SELECT record FROM conversations
         WHERE archived_at IS NULL AND is_mentionable AND id IS NOT :currentId AND instr(folded_name, :text) > 0
           AND project_id = coalesce(:projectId, project_id) AND id = coalesce(:id, id) AND ${NEWEST_FIRST}`,
      )
        .all({
          currentId: filter.current_conversation_id ?? null,
          text: filter.q?.trim().toLowerCase() ?? '',
          projectId: filter.project_id ?? null,
          id: filter.id ?? null,
          modifiedAt,
          beforeId,
          limit,
        })
        .map(decode),

    /** A filter that is left out takes all. */
    listIds: ({ projectId, isArchived }: { projectId?: string; isArchived?: boolean }) =>
      sql<{ id: string }>(
        `SELECT id FROM conversations WHERE sidebar_scope <> 'team' AND project_id = coalesce(:projectId, project_id)
           AND (:isArchived IS NULL OR (archived_at IS NOT NULL) = :isArchived)`,
      )
        .all({ projectId: projectId ?? null, isArchived: isArchived === undefined ? null : Number(isArchived) })
        .map(({ id }) => id),
  };
}

function decode({ record }: { record: string }): ApiConversation {
  return JSON.parse(record);
}

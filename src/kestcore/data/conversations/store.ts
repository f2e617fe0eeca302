import type { ApiConversation } from '../../../common/records/conversation.ts';
import { sidebarGroupKey } from '../../../common/records/sidebar.ts';
import type { Database } from '../../base/database/database.ts';
import type { Secrets } from '../../base/secrets/service.ts';
import type { Launch } from './contract.ts';
import type { Place } from './cursor.ts';

export interface StoredConversation {
  record: ApiConversation & { project_id: string; extra: { workspace: string } };
  archivedAt?: number;
  /** The user gave the name, so no generated title replaces it. */
  isNameProtected: boolean;
}

interface Columns {
  record: string;
  archived_at: number | null;
  is_name_protected: number;
}

const LISTED_BEFORE = `FROM conversations WHERE archived_at IS NULL AND (modified_at, id) < (?, ?)
  ORDER BY modified_at DESC, id DESC`;

/** Where a file may be named, beside messages: in the prompt of a task, say, or in a team's mail. */
const NAMING = [
  ...['conversations.record', 'artifacts.record', 'cron_jobs.record', 'cron_jobs.skill', 'team_activity.record'],
  ...['agents.record', 'assistant_rules.content', 'memories.content', 'settings.value_json'],
].map((column) => `SELECT 1 FROM ${column.split('.')[0]} WHERE instr(${column}, :name)`);

export function createConversationStore({ sql }: Database, secrets: Secrets) {
  return {
    find(id: string): StoredConversation | undefined {
      const row = sql<Columns>('SELECT record, archived_at, is_name_protected FROM conversations WHERE id = ?').get(id);
      if (!row) return undefined;
      return {
        record: JSON.parse(row.record),
        archivedAt: row.archived_at ?? undefined,
        isNameProtected: row.is_name_protected === 1,
      };
    },

    save(stored: StoredConversation): void {
      const { record } = stored;
      const { team_id, teamId, is_health_check } = record.extra;
      sql(
        `INSERT INTO conversations VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (id) DO UPDATE SET
           modified_at = excluded.modified_at, archived_at = excluded.archived_at,
           sidebar_scope = excluded.sidebar_scope, folded_name = excluded.folded_name,
           is_mentionable = excluded.is_mentionable, is_name_protected = excluded.is_name_protected,
           record = excluded.record`,
      ).run(
        record.id,
        record.project_id,
        record.modified_at,
        stored.archivedAt ?? null,
        scopeOf(stored),
        record.name.toLowerCase(),
        Number(!team_id && !teamId && !is_health_check),
        Number(stored.isNameProtected),
        JSON.stringify(record),
      );
    },

    remove(id: string): void {
      sql('DELETE FROM conversations WHERE id = ?').run(id);
    },

    /** Notes forks that still get their rows, and conversations that are losing theirs. */
    markUnfinished: (id: string) =>
      void sql('INSERT OR IGNORE INTO unfinished_forks SELECT id FROM conversations WHERE id = ?').run(id),
    markFinished: (id: string) => void sql('DELETE FROM unfinished_forks WHERE conversation_id = ?').run(id),
    listUnfinished: () => sql<{ id: string }>('SELECT conversation_id AS id FROM unfinished_forks').all(),

    /**
     * Up to `limit` of those that are not archived, newest first, as JSON records joined by commas.
     * Windows read thousands after every turn, and turning them into JavaScript texts would take most of the time.
     */
    listBefore: ({ modifiedAt, id }: Place, limit: number) =>
      sql<{ list: Uint8Array | null }>(
        `SELECT CAST(group_concat(record, ',') AS BLOB) AS list FROM (SELECT record ${LISTED_BEFORE} LIMIT ?)`,
      ).get(modifiedAt, id, limit)?.list ?? new Uint8Array(),

    /** The place of the last one that `listBefore` gives, if more follow it. */
    findPageEnd({ modifiedAt, id }: Place, limit: number): Place | undefined {
      const places = sql<Place>(`SELECT modified_at AS modifiedAt, id ${LISTED_BEFORE} LIMIT 2 OFFSET ?`);
      const [last, next] = places.all(modifiedAt, id, limit - 1);
      return next && last;
    },

    /** 0 when there is none. */
    findNewestTime: () =>
      sql<{ time: number }>(
        'SELECT ifnull(max(modified_at), 0) AS time FROM conversations WHERE archived_at IS NULL',
      ).get()?.time ?? 0,

    isFileNamed: (name: string) => sql(`${NAMING.join(' UNION ALL ')} LIMIT 1`).get({ name }) !== undefined,

    listOfProject: (projectId: string): ApiConversation[] =>
      sql<{ record: string }>(
        'SELECT record FROM conversations WHERE project_id = ? AND archived_at IS NULL ORDER BY modified_at DESC',
      )
        .all(projectId)
        .map(({ record }) => JSON.parse(record)),

    findLaunch(id: string): Launch | undefined {
      const row = sql<{ launch: string }>('SELECT launch FROM conversation_launches WHERE conversation_id = ?').get(id);
      if (!row) return undefined;
      const { sealedServers, ...launch } = JSON.parse(row.launch);
      return { ...launch, sessionMcpServers: sealedServers ? JSON.parse(secrets.open(sealedServers)) : [] };
    },

    saveLaunch(id: string, { sessionMcpServers, ...launch }: Launch): void {
      // A server's description holds its tokens.
      const sealedServers = sessionMcpServers.length > 0 ? secrets.seal(JSON.stringify(sessionMcpServers)) : undefined;
      sql('REPLACE INTO conversation_launches VALUES (?, ?)').run(id, JSON.stringify({ ...launch, sealedServers }));
    },
  };
}

/** Every temporary workspace is a project of its own, which would make a group for each loose chat. */
function scopeOf({ record, archivedAt }: StoredConversation): string {
  // A member is listed, archived and deleted with its team.
  if (record.extra.team_id) return 'team';
  if (record.pinned && archivedAt === undefined) return 'pinned';
  if (record.extra.is_temporary_workspace) return 'chats';
  return sidebarGroupKey({ type: 'project', project_id: record.project_id, name: '' });
}

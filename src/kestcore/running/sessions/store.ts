import type { ContextUsage } from '../../../common/records/usage.ts';
import type { Database } from '../../base/database/database.ts';

export interface Binding {
  sessionId: string;
  /** The session has been told the assistant's rules and skills. */
  isBriefed: boolean;
}

export type SessionStore = ReturnType<typeof createSessionStore>;

export function createSessionStore({ sql, flush }: Database) {
  return {
    flush,

    findBinding(conversationId: string): Binding | undefined {
      const row = sql<{ session_id: string; is_briefed: number }>(
        'SELECT session_id, is_briefed FROM agent_sessions WHERE conversation_id = ?',
      ).get(conversationId);
      return row && { sessionId: row.session_id, isBriefed: row.is_briefed === 1 };
    },

    bind(conversationId: string, { sessionId, isBriefed }: Binding): void {
      sql('INSERT OR REPLACE INTO agent_sessions VALUES (?, ?, ?)').run(conversationId, sessionId, Number(isBriefed));
    },

    unbind(conversationId: string): void {
      sql('DELETE FROM agent_sessions WHERE conversation_id = ?').run(conversationId);
    },

    /** When the first conversation of the project in which the agent has a session was made. */
    findFirstUse: (projectId: string, agentId: string): number | undefined =>
      sql<{ time: number | null }>(
        `SELECT min(record ->> 'created_at') AS time FROM agent_sessions JOIN conversation_launches USING (conversation_id)
           JOIN conversations ON conversations.id = conversation_id
         WHERE project_id = ? AND launch ->> 'agentId' = ?`,
      ).get(projectId, agentId)?.time ?? undefined,

    openTurn(conversationId: string, turnId: string): void {
      sql('INSERT OR REPLACE INTO open_turns VALUES (?, ?)').run(conversationId, turnId);
    },

    closeTurn(conversationId: string): void {
      sql('DELETE FROM open_turns WHERE conversation_id = ?').run(conversationId);
    },

    listOpenTurns: () => sql<{ conversation_id: string; turn_id: string }>('SELECT * FROM open_turns').all(),

    saveForkPoint(conversationId: string, turnId: string, cursorId: string): void {
      sql('INSERT OR REPLACE INTO fork_points VALUES (?, ?, ?)').run(conversationId, turnId, cursorId);
    },

    findForkPoint: (conversationId: string, turnId: string) =>
      sql<{ cursor_id: string }>('SELECT cursor_id FROM fork_points WHERE conversation_id = ? AND turn_id = ?').get(
        conversationId,
        turnId,
      )?.cursor_id,

    clearForkPoints(conversationId: string): void {
      sql('DELETE FROM fork_points WHERE conversation_id = ?').run(conversationId);
    },

    addPeers(conversationId: string, peerIds: readonly string[]): void {
      for (const peerId of peerIds)
        sql('INSERT OR IGNORE INTO conversation_peers VALUES (?, ?)').run(conversationId, peerId);
    },

    isPeer: (conversationId: string, peerId: string) =>
      sql('SELECT 1 FROM conversation_peers WHERE conversation_id = ? AND peer_id = ?').get(conversationId, peerId) !==
      undefined,

    saveUsage(conversationId: string, usage: ContextUsage): void {
      sql('INSERT OR REPLACE INTO context_usage VALUES (?, ?)').run(conversationId, JSON.stringify(usage));
    },

    findUsage(conversationId: string): ContextUsage | undefined {
      const row = sql<{ usage: string }>('SELECT usage FROM context_usage WHERE conversation_id = ?').get(
        conversationId,
      );
      return row && JSON.parse(row.usage);
    },
  };
}

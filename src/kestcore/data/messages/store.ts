import type { Database } from '../../base/database/database.ts';
import { compactContent } from './compact.ts';
import type { MessageRow } from './row.ts';

export type ContentMode = 'compact' | 'full';

/** A row with its place in the order of insertion. */
export interface PlacedRow {
  seq: number;
  row: MessageRow;
}

interface Columns {
  seq: number;
  conversation_id: string;
  id: string;
  msg_id: string;
  type: string;
  position: MessageRow['position'] | null;
  status: MessageRow['status'] | null;
  hidden: number;
  backend_turn_id: string | null;
  created_at: number;
  content: string;
}

const HEAD = 'seq, conversation_id, id, msg_id, type, position, status, hidden, backend_turn_id, created_at';
const SELECT: Record<ContentMode, string> = {
  full: `SELECT ${HEAD}, content FROM messages`,
  compact: `SELECT ${HEAD}, coalesce(compact_content, content) AS content FROM messages`,
};

const AMONG_SOME = 'seq IN (SELECT seq FROM messages WHERE conversation_id = ? ORDER BY seq LIMIT ?)';

export type MessageStore = ReturnType<typeof createMessageStore>;

export function createMessageStore({ sql }: Database) {
  function selectOne(clauses: string, ...values: (string | number)[]): PlacedRow | undefined {
    const columns = sql<Columns>(`${SELECT.full} ${clauses} LIMIT 1`).get(...values);
    return columns && toPlacedRow(columns);
  }

  function selectAll(mode: ContentMode, clauses: string, ...values: (string | number)[]): PlacedRow[] {
    return sql<Columns>(`${SELECT[mode]} ${clauses}`)
      .all(...values)
      .map(toPlacedRow);
  }

  return {
    hasConversation: (id: string) => sql('SELECT 1 FROM conversations WHERE id = ?').get(id) !== undefined,

    insert(row: MessageRow): number {
      const { lastInsertRowid } = sql(
        `INSERT INTO messages (conversation_id, id, msg_id, type, position, created_at,
           status, hidden, backend_turn_id, compact_content, content)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      ).run(
        row.conversation_id,
        row.id,
        row.msg_id,
        row.type,
        row.position ?? null,
        row.created_at,
        ...changeable(row),
      );
      return Number(lastInsertRowid);
    },

    replace({ seq, row }: PlacedRow): void {
      sql(
        `UPDATE messages SET status = ?, hidden = ?, backend_turn_id = ?, compact_content = ?, content = ?
         WHERE seq = ?`,
      ).run(...changeable(row), seq);
    },

    /** The place of the row with this id, else of the last one with this `msg_id`. */
    findSeq(conversationId: string, id: string): number | undefined {
      const byId = 'SELECT seq FROM messages WHERE conversation_id = ? AND id = ?';
      const byMessageId = 'SELECT seq FROM messages WHERE conversation_id = ? AND msg_id = ? ORDER BY seq DESC LIMIT 1';
      const find = (text: string) => sql<{ seq: number }>(text).get(conversationId, id)?.seq;
      return find(byId) ?? find(byMessageId);
    },

    newestTime: (conversationId: string): number =>
      sql<{ created_at: number }>(
        'SELECT created_at FROM messages WHERE conversation_id = ? ORDER BY seq DESC LIMIT 1',
      ).get(conversationId)?.created_at ?? 0,

    at: (seq: number) => selectOne('WHERE seq = ?', seq),

    before: (conversationId: string, seq: number, limit: number, mode: ContentMode) =>
      selectAll(
        mode,
        'WHERE conversation_id = ? AND seq < ? ORDER BY seq DESC LIMIT ?',
        conversationId,
        seq,
        limit,
      ).reverse(),

    after: (conversationId: string, seq: number, limit: number, mode: ContentMode) =>
      selectAll(mode, 'WHERE conversation_id = ? AND seq > ? ORDER BY seq LIMIT ?', conversationId, seq, limit),

    hasBefore: (conversationId: string, seq: number) =>
      sql('SELECT 1 FROM messages WHERE conversation_id = ? AND seq < ?').get(conversationId, seq) !== undefined,

    hasAfter: (conversationId: string, seq: number) =>
      sql('SELECT 1 FROM messages WHERE conversation_id = ? AND seq > ?').get(conversationId, seq) !== undefined,

    firstOfType: (conversationId: string, type: string) =>
      selectOne('WHERE conversation_id = ? AND type = ? ORDER BY seq', conversationId, type),

    newestOfType: (conversationId: string, type: string, limit: number) =>
      selectAll(
        'full',
        'WHERE conversation_id = ? AND type = ? ORDER BY seq DESC LIMIT ?',
        conversationId,
        type,
        limit,
      ).reverse(),

    ofTurn: (conversationId: string, turnId: string) =>
      selectAll('full', 'WHERE conversation_id = ? AND backend_turn_id = ? ORDER BY seq', conversationId, turnId),

    /** The user's own messages with this text among those that `removeSome` would remove. */
    listSomeSent: (conversationId: string, limit: number, text: string) =>
      selectAll(
        'full',
        `WHERE ${AMONG_SOME} AND type = 'text' AND position = 'right' AND instr(content, ?)`,
        conversationId,
        limit,
        text,
      ),

    /** Answers how many there were. */
    removeSome: (conversationId: string, limit: number) =>
      sql(`DELETE FROM messages WHERE ${AMONG_SOME}`).run(conversationId, limit).changes,

    /** False when there is no such row. */
    addPiece: (conversationId: string, id: string, piece: string) =>
      sql(
        'INSERT INTO message_pieces (seq, piece) SELECT seq, ? FROM messages WHERE conversation_id = ? AND id = ?',
      ).run(JSON.stringify(piece), conversationId, id).changes > 0,

    /** The rows that have pieces waiting. There are only as many as replies streaming right now. */
    listGrowing: () =>
      sql<{ seq: number; conversation_id: string }>(
        'SELECT seq, conversation_id FROM messages WHERE seq IN (SELECT seq FROM message_pieces)',
      ).all(),

    takePieces(seq: number): string {
      const pieces = sql<{ piece: string }>('SELECT piece FROM message_pieces WHERE seq = ? ORDER BY id').all(seq);
      sql('DELETE FROM message_pieces WHERE seq = ?').run(seq);
      return pieces.map(({ piece }) => JSON.parse(piece)).join('');
    },
  };
}

function changeable(row: MessageRow) {
  const compact = compactContent(row);
  return [
    row.status ?? null,
    Number(row.hidden === true),
    row.backend_turn_id ?? null,
    compact ? JSON.stringify(compact) : null,
    JSON.stringify(row.content),
  ];
}

function toPlacedRow({ seq, position, status, hidden, backend_turn_id, content, ...rest }: Columns): PlacedRow {
  const row: MessageRow = { ...rest, hidden: hidden === 1, content: JSON.parse(content) };
  if (position) row.position = position;
  if (status) row.status = status;
  if (backend_turn_id) row.backend_turn_id = backend_turn_id;
  return { seq, row };
}

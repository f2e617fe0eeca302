import type { MemoryEntry } from '../../../common/records/memory.ts';
import type { Database } from '../../base/database/database.ts';

export function createMemoryStore({ sql, transaction }: Database) {
  function index(row: { seq: number } | undefined, words: readonly string[]): boolean {
    if (row) sql('REPLACE INTO memory_words (rowid, words) VALUES (?, ?)').run(row.seq, words.join(' '));
    return row !== undefined;
  }

  return {
    /** The newest first. */
    list: (includesArchived: boolean, savedUntil: number) =>
      sql<MemoryEntry>(
        'SELECT id, category, content FROM memories WHERE is_archived <= ? AND created_at <= ? ORDER BY seq DESC',
      ).all(Number(includesArchived), savedUntil),

    /** The notes that hold any of the words, the best first. */
    match: (words: readonly string[], savedUntil: number, limit: number) =>
      sql<MemoryEntry>(
        `SELECT id, category, content FROM memory_words JOIN memories ON seq = memory_words.rowid
         WHERE memory_words MATCH ? AND NOT is_archived AND created_at <= ? ORDER BY rank LIMIT ?`,
      ).all(words.map((word) => `"${word.replaceAll('"', '""')}"`).join(' OR '), savedUntil, limit),

    insert: ({ id, category, content }: MemoryEntry, words: readonly string[]) =>
      transaction(() => {
        const insert = sql<{ seq: number }>(
          'INSERT INTO memories (id, category, content, created_at) VALUES (?, ?, ?, ?) RETURNING seq',
        );
        index(insert.get(id, category, content, Date.now()), words);
      }),

    update: ({ id, category, content }: MemoryEntry, words: readonly string[]): boolean =>
      transaction(() => {
        const update = sql<{ seq: number }>(
          'UPDATE memories SET category = ?, content = ? WHERE id = ? AND NOT is_archived RETURNING seq',
        );
        return index(update.get(category, content, id), words);
      }),

    archive: (id: string): boolean => sql('UPDATE memories SET is_archived = 1 WHERE id = ?').run(id).changes > 0,

    clear: () =>
      transaction(() => {
        sql('DELETE FROM memories').run();
        sql('DELETE FROM memory_words').run();
      }),
  };
}

import type { Database } from '../../base/database/database.ts';

export interface Progress {
  /** The old table that is being read; null when all have been. */
  table: string | null;
  /** Of its last row that has been dealt with. */
  rowid: number;
  /** The conversation whose messages are being copied, and the place of the last one. */
  history?: { id: string; createdAt: number; rowid: number };
}

export function createLegacyStore({ sql }: Database) {
  return {
    readProgress(): Progress | undefined {
      const row = sql<{ progress: string }>('SELECT progress FROM legacy_import').get();
      return row && JSON.parse(row.progress);
    },
    saveProgress: (progress: Progress) =>
      void sql('REPLACE INTO legacy_import VALUES (1, ?)').run(JSON.stringify(progress)),
  };
}

/** Reads the upgraded database of a former version. Its rows are unchecked. */
export function createFormerStore({ sql }: Database) {
  type Row = Record<string, unknown> & { rowid: number };
  return {
    readVersion: () => sql<{ user_version: number }>('PRAGMA user_version').get()?.user_version ?? 0,

    /** `table` is one of our own names. */
    findNextRow: (table: string, after: number) =>
      sql("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table)
        ? sql<Row>(`SELECT rowid AS rowid, * FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT 1`).get(after)
        : undefined,

    listMessages: ({ id, createdAt, rowid }: NonNullable<Progress['history']>, limit: number) =>
      sql<Row & { created_at: number }>(
        `SELECT rowid AS rowid, * FROM messages WHERE conversation_id = ? AND (created_at, rowid) > (?, ?)
         ORDER BY created_at, rowid LIMIT ?`,
      ).all(id, createdAt, rowid, limit),
  };
}

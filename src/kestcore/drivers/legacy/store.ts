import type { Database } from '../../base/database/database.ts';

export interface Progress {
  /** The old table that is being read; null when all have been. */
  table: string | null;
  /** The last row that has been dealt with. */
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

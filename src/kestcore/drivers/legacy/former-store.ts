/*
 * Walks the old database by position: the caller says where it stopped and gets the next rowid or
 * page of places, then fetches each row singly. One unreadable row therefore fails alone.
 */
import { hasErrorCode } from '../../../common/values.ts';
import type { Database } from '../../base/database/database.ts';
import { UnusableRowError } from './fields.ts';
import type { Progress } from './store.ts';

/** Reads the upgraded database of a former version. Its rows are unchecked, and `table` is always one of our own names. */
export function createFormerStore({ sql }: Pick<Database, 'sql'>) {
  return {
    readVersion: () => sql<{ user_version: number }>('PRAGMA user_version').get()?.user_version ?? 0,

    findNextRowid(table: string, after: number): number | undefined {
      // A missing table looks like one that has reached its end, so the import moves on.
      if (!sql("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table)) return undefined;
      return sql<{ next: number }>(`SELECT rowid AS next FROM ${table} WHERE rowid > ? ORDER BY rowid LIMIT 1`).get(
        after,
      )?.next;
    },

    // Messages of the same time are told apart by rowid: after (5, 9) comes (5, 10), with none
    // repeated or lost.
    listMessagePlaces: ({ id, createdAt, rowid }: NonNullable<Progress['history']>, limit: number) =>
      sql<{ rowid: number; createdAt: number }>(
        `SELECT rowid AS rowid, created_at AS createdAt FROM messages
         WHERE conversation_id = ? AND (created_at, rowid) > (?, ?) ORDER BY created_at, rowid LIMIT ?`,
      ).all(id, createdAt, rowid, limit),

    readRow(table: string, rowid: number): Record<string, unknown> | undefined {
      try {
        return sql<Record<string, unknown>>(`SELECT rowid AS rowid, * FROM ${table} WHERE rowid = ?`).get(rowid);
      } catch (error) {
        // SQLite integers have 64 bits, more than a JavaScript number holds exactly.
        if (!hasErrorCode(error, 'ERR_OUT_OF_RANGE')) throw error;
        throw new UnusableRowError('a number is too large');
      }
    },
  };
}

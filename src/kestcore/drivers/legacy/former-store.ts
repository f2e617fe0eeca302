import { isDamage } from '../../../common/sqlite-errors.ts';
import { hasErrorCode } from '../../../common/values.ts';
import type { Database } from '../../base/database/database.ts';
import { UnusableRowError } from './fields.ts';
import type { Progress } from './store.ts';

/**
 * Reads the upgraded database of a former version. Its rows are unchecked, and `table` is always one of our own names.
 * Places are looked up apart from rows, so that a damaged page costs only what stands on it.
 */
export function createFormerStore({ sql }: Pick<Database, 'sql'>) {
  return {
    readVersion: () => sql<{ user_version: number }>('PRAGMA user_version').get()?.user_version ?? 0,

    findNextRowid(table: string, after: number): number | undefined {
      if (!sql("SELECT 1 FROM sqlite_schema WHERE type = 'table' AND name = ?").get(table)) return undefined;
      const findIn = (source: string) =>
        sql<{ next: number }>(`SELECT rowid AS next FROM ${source} WHERE rowid > ? ORDER BY rowid LIMIT 1`).get(after)
          ?.next;
      // The index of the primary key is slower, but leads past a damaged page.
      return unlessDamaged(
        () => findIn(table),
        () =>
          unlessDamaged(
            () => findIn(`${table} INDEXED BY sqlite_autoindex_${table}_1`),
            () => giveUp(table),
          ),
      );
    },

    listMessagePlaces: ({ id, createdAt, rowid }: NonNullable<Progress['history']>, limit: number) =>
      unlessDamaged(
        () =>
          sql<{ rowid: number; createdAt: number }>(
            `SELECT rowid AS rowid, created_at AS createdAt FROM messages
             WHERE conversation_id = ? AND (created_at, rowid) > (?, ?) ORDER BY created_at, rowid LIMIT ?`,
          ).all(id, createdAt, rowid, limit),
        () => giveUp(`the messages of ${id}`),
      ) ?? [],

    readRow: (table: string, rowid: number) =>
      unlessDamaged(
        () => sql<Record<string, unknown>>(`SELECT rowid AS rowid, * FROM ${table} WHERE rowid = ?`).get(rowid),
        () => {
          throw new UnusableRowError('the file is damaged there');
        },
      ),
  };
}

function unlessDamaged<Result>(read: () => Result, otherwise: () => Result): Result {
  try {
    return read();
  } catch (error) {
    // The second is a number too large for JavaScript.
    if (isDamage(error) || hasErrorCode(error, 'ERR_OUT_OF_RANGE')) return otherwise();
    throw error;
  }
}

function giveUp(what: string): undefined {
  console.warn(`[legacy] Skipped the rest of ${what}: the file is damaged there`);
}

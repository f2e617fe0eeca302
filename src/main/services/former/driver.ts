import { DatabaseSync } from 'node:sqlite';

const BUSY_TIMEOUT_MS = 2_000;

export type SqliteDriver = ReturnType<typeof openSqliteDriver>;

export function openSqliteDriver(path: string) {
  const connection = new DatabaseSync(path, { timeout: BUSY_TIMEOUT_MS });
  return {
    prepare: (sql: string) => connection.prepare(sql),
    exec: (sql: string) => connection.exec(sql),
    pragma: (text: string) => connection.prepare(`PRAGMA ${text}`).all(),
    // The work must be synchronous: a promise would not be awaited, and COMMIT would come before
    // its changes. Calls cannot be nested, since SQLite refuses a second BEGIN.
    transaction(work: () => void): void {
      connection.exec('BEGIN');
      try {
        work();
        connection.exec('COMMIT');
      } catch (error) {
        // After a full disk SQLite has rolled back by itself.
        if (connection.isTransaction) connection.exec('ROLLBACK');
        throw error;
      }
    },
    [Symbol.dispose]: () => connection.close(),
  };
}

/** Null when there is no such table. */
export function getColumns(db: SqliteDriver, table: string): Set<unknown> | null {
  const rows = db.pragma(`table_info(${table})`);
  return rows.length > 0 ? new Set(rows.map(({ name }) => name)) : null;
}

/** Answers whether the table lacked the column. */
export function addColumn(db: SqliteDriver, table: string, column: string, definition: string): boolean {
  // A missing table is not skipped: the ALTER below then throws.
  if (getColumns(db, table)?.has(column)) return false;
  db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
  return true;
}

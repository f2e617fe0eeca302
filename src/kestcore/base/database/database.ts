import type { DatabaseSync, SQLInputValue } from 'node:sqlite';

/** A prepared statement. `Row` is the store's promise of what its SQL selects; STRICT tables make it hold. */
export interface Statement<Row> {
  get(...values: SQLInputValue[]): Row | undefined;
  get(named: Record<string, SQLInputValue>): Row | undefined;
  all(...values: SQLInputValue[]): Row[];
  all(named: Record<string, SQLInputValue>): Row[];
  run(...values: SQLInputValue[]): { changes: number | bigint; lastInsertRowid: number | bigint };
  run(named: Record<string, SQLInputValue>): { changes: number | bigint; lastInsertRowid: number | bigint };
}

export interface Database {
  /** Prepared on first use and kept, so stores write their SQL where they run it. */
  sql<Row = never>(text: string): Statement<Row>;
  /** All of `work` or none of it. May be nested; `work` must not wait for anything. */
  transaction<Result>(work: () => Result): Result;
  /**
   * What was written outlives our own end at once, but a power cut only after this. To be called before somebody is told
   * that a thing is done, and outside transactions. It takes a few milliseconds, so pieces of a reply wait for the next.
   */
  flush(): void;
  close(): void;
}

export function wrapConnection(connection: DatabaseSync): Omit<Database, 'flush'> {
  const statements = new Map<string, object>();

  function sql<Row>(text: string): Statement<Row>;
  function sql(text: string): object {
    const statement = statements.get(text) ?? connection.prepare(text);
    statements.set(text, statement);
    return statement;
  }

  function transaction<Result>(work: () => Result): Result {
    sql('SAVEPOINT work').run();
    try {
      const result = work();
      sql('RELEASE work').run();
      return result;
    } catch (error) {
      // After a full disk or an I/O error SQLite has already rolled everything back by itself.
      if (connection.isTransaction) connection.exec('ROLLBACK TO work; RELEASE work');
      throw error;
    }
  }

  return { sql, transaction, close: () => connection.close() };
}

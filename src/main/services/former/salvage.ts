import { chmodSync, copyFileSync, existsSync, renameSync, rmSync } from 'node:fs';
import type { SQLOutputValue, StatementSync } from 'node:sqlite';
import { isDamage } from '../../../common/sqlite-errors.ts';
import { openSqliteDriver, type SqliteDriver } from './driver.ts';

/** Puts a sound file in the place of a damaged one, which is kept as `keptPath` if not every row can be read. */
export function salvageDatabase(path: string, keptPath: string): void {
  const draft = `${path}.salvaged`;
  rmSync(draft, { force: true });
  rmSync(`${draft}-journal`, { force: true });
  const isWhole = fillFrom(path, draft);
  chmodSync(draft, 0o600);
  if (!isWhole && !existsSync(keptPath)) {
    copyFileSync(path, `${keptPath}.new`);
    renameSync(`${keptPath}.new`, keptPath);
  }
  renameSync(draft, path);
}

function fillFrom(path: string, draft: string): boolean {
  // Two connections: after a damaged page, SQLite writes nothing more in the same transaction.
  using damaged = openSqliteDriver(path);
  using sound = openSqliteDriver(draft);
  damaged.pragma('locking_mode = EXCLUSIVE');
  // Else its last changes would stay in a file beside it, and be written into the new one.
  damaged.pragma('journal_mode = DELETE');
  sound.pragma('foreign_keys = OFF');
  // Every table of ours has this index.
  const parts = damaged
    .prepare(
      `SELECT type, name, sql FROM sqlite_schema WHERE sql IS NOT NULL AND tbl_name IN
         (SELECT tbl_name FROM sqlite_schema WHERE name = 'sqlite_autoindex_' || tbl_name || '_1')`,
    )
    .all();
  const tables = parts.filter(({ type }) => type === 'table');
  let isWhole = true;
  sound.transaction(() => {
    for (const { sql } of tables) sound.exec(String(sql));
    for (const { name } of tables) isWhole = copyRows(damaged, sound, String(name)) && isWhole;
    for (const { type, sql } of parts) if (type === 'index') sound.exec(String(sql));
    if (!isWhole) addLostChats(damaged, sound);
    sound.exec(`PRAGMA user_version = ${damaged.pragma('user_version')[0]?.user_version}`);
  });
  return isWhole;
}

function copyRows(damaged: SqliteDriver, sound: SqliteDriver, table: string): boolean {
  const places = new Set<SQLOutputValue>();
  // From either end up to the damage. What lies between two damaged pages only the key's index still knows.
  const orders = ['NOT INDEXED ORDER BY rowid', 'NOT INDEXED ORDER BY rowid DESC', `INDEXED BY ${keyOf(table)}`];
  const isListed = orders.some((order) => {
    const list = damaged.prepare(`SELECT rowid AS place FROM ${table} ${order}`);
    list.setReadBigInts(true);
    return isReadable(() => {
      for (const { place = null } of list.iterate()) places.add(place);
    });
  });

  const read = damaged.prepare(`SELECT rowid AS place, * FROM ${table} NOT INDEXED WHERE rowid = ?`);
  // Some numbers in old files are too large for JavaScript's own.
  read.setReadBigInts(true);
  let insert: StatementSync | undefined;
  let lostCount = 0;
  for (const place of places) {
    const isCopied = isReadable(() => {
      const row = read.get(place) ?? {};
      const names = Object.keys(row);
      insert ??= sound.prepare(
        `INSERT OR IGNORE INTO ${table} (${names.with(0, 'rowid').join()}) VALUES (${names.map(() => '?').join()})`,
      );
      insert.run(...Object.values(row));
    });
    if (!isCopied) lostCount += 1;
  }
  if (isListed && lostCount === 0) return true;
  console.warn(`[Legacy DB] ${table} is damaged: ${isListed ? lostCount : 'an unknown number of'} rows are lost`);
  return false;
}

/** So that the messages of a chat whose own row is lost can still be read, under their date. */
function addLostChats(damaged: SqliteDriver, sound: SqliteDriver): void {
  const add = sound.prepare(
    `INSERT OR IGNORE INTO conversations (id, user_id, name, type, extra, created_at, updated_at)
     SELECT conversation_id, 'system_default_user', date(min(created_at) / 1000, 'unixepoch'), 'gemini', '{}',
       min(created_at), max(created_at)
     FROM messages WHERE conversation_id = ? GROUP BY conversation_id`,
  );
  isReadable(() => {
    const ids = damaged.prepare(`SELECT id FROM conversations INDEXED BY ${keyOf('conversations')}`);
    for (const { id = null } of ids.iterate()) add.run(id);
  });
}

/** The index that SQLite makes for a primary key. */
function keyOf(table: string): string {
  return `sqlite_autoindex_${table}_1`;
}

function isReadable(read: () => unknown): boolean {
  try {
    read();
    return true;
  } catch (error) {
    if (isDamage(error)) return false;
    throw error;
  }
}

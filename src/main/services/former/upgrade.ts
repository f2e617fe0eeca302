import { CURRENT_DB_VERSION } from '../../../common/legacy-database.ts';
import { addColumn, getColumns, openSqliteDriver, type SqliteDriver } from './driver.ts';
import { getDatabaseVersion, runMigrations } from './runner.ts';

const SYSTEM_USER_ID = 'system_default_user';

const LEGACY_HANDOFF_COLUMNS = [
  { table: 'cron_jobs', column: 'skill_content', definition: 'TEXT' },
  { table: 'cron_jobs', column: 'description', definition: 'TEXT' },
  { table: 'conversations', column: 'pinned', definition: 'INTEGER NOT NULL DEFAULT 0' },
  { table: 'conversations', column: 'pinned_at', definition: 'INTEGER' },
  { table: 'teams', column: 'session_mode', definition: 'TEXT' },
  { table: 'teams', column: 'agents_version', definition: "TEXT NOT NULL DEFAULT '1.0.0'" },
];

export interface HandoffRepairResult {
  repairedColumns: { table: string; column: string }[];
  skippedTables: string[];
}

/** Brings an existing file to the form that the backend reads. One of a later version keeps its version. */
export function upgradeLegacyDatabase(path: string) {
  using db = openSqliteDriver(path);
  const fromVersion = getDatabaseVersion(db);
  const migrated = fromVersion < CURRENT_DB_VERSION;
  if (migrated) runMigrations(db, fromVersion, CURRENT_DB_VERSION);
  const handoffRepair = repairLegacyHandoffSchema(db);
  ensureSystemUser(db);
  return { fromVersion, migrated, handoffRepair };
}

function repairLegacyHandoffSchema(db: SqliteDriver): HandoffRepairResult {
  const repairedColumns: HandoffRepairResult['repairedColumns'] = [];
  const skipped = new Set<string>();
  for (const { table, column, definition } of LEGACY_HANDOFF_COLUMNS) {
    if (!getColumns(db, table)) skipped.add(table);
    else if (addColumn(db, table, column, definition)) repairedColumns.push({ table, column });
  }
  if (repairedColumns.length > 0) console.info('[Legacy DB] repaired handoff schema columns', { repairedColumns });
  else console.info('[Legacy DB] handoff schema repair no-op');
  return { repairedColumns, skippedTables: [...skipped] };
}

function ensureSystemUser(db: SqliteDriver): void {
  const insert = db.prepare(
    `INSERT OR IGNORE INTO users (id, username, password_hash, created_at, updated_at) VALUES (:id, :id, '', :now, :now)`,
  );
  insert.run({ id: SYSTEM_USER_ID, now: Date.now() });
}

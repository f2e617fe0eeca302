import type { SqliteDriver } from './driver.ts';
import { ALL_MIGRATIONS, type LegacyMigration } from './steps.ts';

export function getDatabaseVersion(db: SqliteDriver): number {
  return Number(db.pragma('user_version')[0]?.user_version);
}

export function getMigrationsToRun(fromVersion: number, toVersion: number): LegacyMigration[] {
  return ALL_MIGRATIONS.filter(({ version }) => version > fromVersion && version <= toVersion);
}

/** All steps and the new version, or nothing. */
export function runMigrations(db: SqliteDriver, fromVersion: number, toVersion: number): void {
  if (fromVersion > toVersion) {
    throw new Error('[Migrations] Downgrade not supported in production. Use rollbackMigration() for testing only.');
  }
  const steps = getMigrationsToRun(fromVersion, toVersion);
  if (steps.length === 0) {
    const isAtTarget = fromVersion === toVersion;
    console.info(
      isAtTarget
        ? '[Migrations] Already at target version'
        : `[Migrations] No migrations needed from v${fromVersion} to v${toVersion}`,
    );
    return;
  }
  console.info(`[Migrations] Running ${steps.length} migrations from v${fromVersion} to v${toVersion}`);
  try {
    changeSchema(db, toVersion, () => {
      for (const step of steps) runStep(db, step);
    });
    console.info('[Migrations] All migrations completed successfully');
  } catch (error) {
    console.error('[Migrations] Migration failed, all changes rolled back:', error);
    throw error;
  }
}

/** @public The way back, for testing only: it drops what the later versions added. */
export function rollbackMigration(db: SqliteDriver, fromVersion: number, toVersion: number): void {
  changeSchema(db, toVersion, () => {
    for (const step of getMigrationsToRun(toVersion, fromVersion).reverse()) step.down(db);
  });
}

function runStep(db: SqliteDriver, { version, name, up }: LegacyMigration): void {
  console.info(`[Migrations] Running migration v${version}: ${name}`);
  try {
    up(db);
  } catch (error) {
    console.error(`[Migrations] ✗ Migration v${version} failed:`, error);
    throw error;
  }
  console.info(`[Migrations] ✓ Migration v${version} completed`);
}

/** For each kind of reference that the schema declares, how many rows refer to nothing. */
function countBrokenReferences(db: SqliteDriver): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { name: table } of db.prepare("SELECT name FROM sqlite_schema WHERE type = 'table'").all()) {
    for (const { table: parent } of db.pragma(`foreign_key_list("${table}")`)) counts.set(`${table} → ${parent}`, 0);
  }
  for (const { table, parent } of db.pragma('foreign_key_check')) {
    const name = `${table} → ${parent}`;
    counts.set(name, (counts.get(name) ?? 0) + 1);
  }
  return counts;
}

function changeSchema(db: SqliteDriver, toVersion: number, work: () => void): void {
  // With foreign keys, dropping a table that is being rebuilt would delete the rows that refer to it.
  db.pragma('foreign_keys = OFF');
  try {
    db.transaction(() => {
      const before = countBrokenReferences(db);
      work();
      // A reference that was broken before costs its row, which the import leaves out, and not the whole history.
      const added = [...countBrokenReferences(db)].filter(([name, count]) => count > (before.get(name) ?? Infinity));
      if (added.length > 0) {
        console.error('[Migrations] Foreign key violations detected:', added);
        throw new Error(`[Migrations] Foreign key check failed: ${added.length} violation(s)`);
      }
      // Inside the transaction: old steps that ran again on the new schema would clear sources and pins.
      db.pragma(`user_version = ${toVersion}`);
    });
  } finally {
    db.pragma('foreign_keys = ON');
  }
}

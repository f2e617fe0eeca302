/*
 * Runs the upgrade of the old database at the start and turns its outcome into a short text:
 * "skipped", "failed", or the versions with the number of repaired columns. Errors are logged and
 * not thrown.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { CURRENT_DB_VERSION, LEGACY_DATABASE_FILE } from '../../../common/legacy-database.ts';
import { getDataPath } from '../../base/platform/folders.ts';

/** Answers how it went, in the words of the start's log. No old file keeps the application from starting. */
export async function runLegacyDatabaseMigrations(dbPath = resolveLegacyDatabasePath()): Promise<string> {
  let failedFile: string | null = null;
  // Registered before the first return, so that it answers in each case. It reads the variable
  // when asked, and so sees a later failure.
  ipcBridge.application.getFailedUpgrade.provider(() => failedFile);
  if (!existsSync(dbPath)) return 'skipped';
  try {
    // Loaded inside the `try`, so that a failing import also ends as "failed".
    const { upgradeLegacyDatabase } = await import('./upgrade.ts');
    const { fromVersion, migrated, handoffRepair } = upgradeLegacyDatabase(dbPath);
    const versions = migrated ? `v${fromVersion}->v${CURRENT_DB_VERSION}` : `noop(v${fromVersion})`;
    return `${versions} handoffRepair=${handoffRepair.repairedColumns.length}`;
  } catch (error) {
    console.error('[Legacy DB] The old database could not be upgraded, and is tried again at the next start:', error);
    failedFile = dbPath;
    return 'failed';
  }
}

function resolveLegacyDatabasePath(): string {
  return join(getDataPath(), LEGACY_DATABASE_FILE);
}

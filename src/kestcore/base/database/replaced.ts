import { statSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { watchForOther } from './log.ts';
import { DATABASE_FILE } from './open.ts';

const CHECK_INTERVAL_MS = 5_000;

/**
 * Settles when somebody has put another database in place of the one that is open, as who restores a backup while the
 * application waits in the tray. Ours would go on in a file that no longer has a name, and all of that would be lost.
 */
export async function databaseReplaced(dataDir: string, intervalMs = CHECK_INTERVAL_MS): Promise<void> {
  const path = join(dataDir, DATABASE_FILE);
  const own = statSync(path, { bigint: true }).ino;
  const isOverwritten = watchForOther(path);
  let former: string | undefined;
  for (;;) {
    await delay(intervalMs, undefined, { ref: false });
    const found = await stat(path, { bigint: true }).catch(() => undefined);
    const other =
      found && (found.ino !== own || isOverwritten()) ? `${found.ino} ${found.size} ${found.mtimeNs}` : undefined;
    // A database that still grows is being copied.
    if (other && other === former) return;
    former = other;
  }
}

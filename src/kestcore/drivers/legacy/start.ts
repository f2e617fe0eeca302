import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { LEGACY_DATABASE_FILE } from '../../../common/legacy-database.ts';
import { route } from '../../base/http/route.ts';
import type { RunningServices } from '../../running/start.ts';
import type { LegacyParts } from './parts.ts';
import { createLegacyStore } from './store.ts';

/**
 * Imports a former version's database once, in the background. Without such a file nothing of it is loaded.
 * `onImported` lets the drivers whose stores were filled look at them again.
 */
export function startLegacyImport(
  parts: LegacyParts & Pick<RunningServices, 'broadcast' | 'folders' | 'listening'>,
  onImported: () => unknown,
) {
  const path = join(parts.folders.data, LEGACY_DATABASE_FILE);
  const stopping = new AbortController();
  let stoppedAt: string | null = null;
  parts.listening
    .then(async () => {
      if (!existsSync(path) || createLegacyStore(parts.database).readProgress()?.table === null) return;
      const { importLegacyDatabase } = await import('./import.ts');
      if (await importLegacyDatabase(parts, path, stopping.signal)) await onImported();
    })
    .catch((error: unknown) => {
      console.error('[legacy] The import stopped, and goes on at the next start:', error);
      stoppedAt = path;
      parts.broadcast('legacy.import-stopped', { file: path });
    });
  return {
    routes: [route('GET', '/api/legacy-import', {}, () => ({ stopped_at: stoppedAt }))],
    stop: () => stopping.abort(),
  };
}

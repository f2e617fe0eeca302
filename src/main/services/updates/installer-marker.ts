/*
 * Reads the note that a failed Windows installer leaves in the application data folder, and hands
 * it over at most once. The text is parsed and checked field by field, and only a note that passes
 * is deleted and returned.
 */
import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { InstallerLastFailureMarker } from '../../../common/records/update.ts';
import { hasErrorCode, isRecord, parseJson } from '../../../common/values.ts';

/** Where the Windows installer must write it. */
export function getInstallerLastFailureMarkerPath(appDataDir: string): string {
  return join(appDataDir, 'Orvel Rure', 'installer-last-failure.json');
}

/** Gives a marker once: it is read and deleted in one step. A file that is no marker stays. */
export function consumeInstallerLastFailure(appDataDir: string): InstallerLastFailureMarker | undefined {
  const path = getInstallerLastFailureMarkerPath(appDataDir);
  try {
    // A byte order mark at the start is not valid JSON, so it is cut off before parsing.
    const marker = parseInstallerLastFailureMarker(parseJson(readFileSync(path, 'utf8').replace(/^\uFEFF/, '')));
    // Deleted before it is returned: if the deletion throws, the caller gets the error and the
    // marker remains for a later call.
    if (marker) rmSync(path, { force: true });
    return marker;
  } catch (error) {
    // No file simply means no failure to report; other read errors go to the caller.
    if (hasErrorCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

function parseInstallerLastFailureMarker(value: unknown): InstallerLastFailureMarker | undefined {
  if (!isRecord(value)) return undefined;
  const { schemaVersion, kind, phase, silent, updated, retryCount, instDir, logPath, at, blockers } = value;
  if (schemaVersion !== 1 || kind !== 'app-cannot-be-closed' || phase !== 'customCheckAppRunning') return undefined;
  if (silent !== true || updated !== true || typeof retryCount !== 'number' || !Number.isFinite(retryCount))
    return undefined;
  if (typeof instDir !== 'string' || typeof logPath !== 'string' || typeof at !== 'string') return undefined;
  if (blockers !== undefined && !Array.isArray(blockers)) return undefined;
  // Built from the checked fields alone, so extra ones in the file are dropped, and absent
  // `blockers` leave no key.
  return {
    schemaVersion,
    kind,
    phase,
    silent,
    updated,
    retryCount,
    instDir,
    logPath,
    at,
    ...(blockers && { blockers }),
  };
}

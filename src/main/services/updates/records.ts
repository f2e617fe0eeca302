/*
 * Keeps two small JSON files in the user data folder: the update last offered, and a log of what
 * the automatic update did. Both outlive the process, so the next start can show an offer without
 * asking the feed, and `findInstallFailure` can tell whether the last hand-over to the installer
 * led to another version. A failed write is logged and goes no further, so it does not stop the
 * update that caused it.
 */
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { AutoUpdateStatus, InstallFailure } from '../../../common/records/update.ts';
import { isRecord, withoutAbsent } from '../../../common/values.ts';
import { isNewerVersion } from '../../../common/versions.ts';
import { readAutoUpdateDiagnostics, UPDATE_DIAGNOSTICS_FILE } from '../../backend/process/install-diagnostics.ts';
import { writeStateFile } from '../../base/files/state-file.ts';

const STATUS_FILE = 'orvel-rure-update-status.json';
const MAX_DIAGNOSTIC_EVENTS = 50;
const SHOWN_LOG_LINES = 4;

export interface RecordPlace {
  userDataPath: string;
  currentVersion: string;
}

/** The offer that an earlier run of this version found, so that it shows without a network too. */
export function loadAvailability(place: RecordPlace): AutoUpdateStatus | undefined {
  const { userDataPath, currentVersion } = place;
  let stored: unknown;
  try {
    stored = JSON.parse(readFileSync(join(userDataPath, STATUS_FILE), 'utf8'));
  } catch {
    // The next check finds the offer again.
    return undefined;
  }
  // Anything but an object leaves all five fields undefined, and they then fail the checks below
  // just as another schema version does.
  const { schemaVersion, installedVersion, version, releaseDate, releaseNotes } = isRecord(stored) ? stored : {};
  const isCurrent = schemaVersion === 1 && installedVersion === currentVersion;
  // An offer counts only for the version that stored it. If 2.2.0 stored an offer of 2.3.0 and the
  // app now starts as 2.3.0, `installedVersion` no longer matches and the file is removed.
  if (!isCurrent || typeof version !== 'string' || !isNewerVersion(version, currentVersion)) {
    saveAvailability(place, undefined);
    return undefined;
  }
  return {
    status: 'available',
    version,
    currentVersion,
    ...(typeof releaseDate === 'string' && { releaseDate }),
    ...(typeof releaseNotes === 'string' && { releaseNotes }),
  };
}

export function saveAvailability({ userDataPath, currentVersion }: RecordPlace, offer?: AutoUpdateStatus): void {
  const path = join(userDataPath, STATUS_FILE);
  const { version, releaseDate, releaseNotes } = offer ?? {};
  try {
    // Without an offer, or with one that has no version, the file is removed. `force` keeps a file
    // that is already missing from being an error.
    if (version)
      writeStateFile(path, { schemaVersion: 1, installedVersion: currentVersion, version, releaseDate, releaseNotes });
    else rmSync(path, { force: true });
  } catch (error) {
    console.warn('[auto-update] Failed to persist update availability', error);
  }
}

/** For error reports, since a broken installation often follows an update. */
export function recordAutoUpdateEvent({ userDataPath, currentVersion }: RecordPlace, status: string, version?: string) {
  const { events = [], lastQuitAndInstallAt } = readAutoUpdateDiagnostics(userDataPath) ?? {};
  // A download reports four times a second.
  if (status === 'downloading' && events.at(-1)?.status === status) return;
  const at = new Date().toISOString();
  try {
    // The newest 50 events are kept, so with 50 stored one more pushes out the oldest. The time of
    // the last hand-over is carried along separately and survives after its event has been pushed
    // out.
    writeStateFile(join(userDataPath, UPDATE_DIAGNOSTICS_FILE), {
      currentAppVersion: currentVersion,
      events: [...events, withoutAbsent({ at, status, version })].slice(-MAX_DIAGNOSTIC_EVENTS),
      lastQuitAndInstallAt: status === 'quit-and-install' ? at : lastQuitAndInstallAt,
    });
  } catch (error) {
    console.warn('[auto-update] Failed to record diagnostics', error);
  }
}

/** Read before anything is recorded: a version that still runs after its hand-over was not replaced. */
export function findInstallFailure(
  { userDataPath, currentVersion }: RecordPlace,
  logPath: string,
): InstallFailure | undefined {
  const { currentAppVersion, lastEvent } = readAutoUpdateDiagnostics(userDataPath) ?? {};
  // If 2.2.0 handed over and 2.3.0 starts, the recorded version differs and the installation
  // worked. If another event came after the hand-over, this start is not the one that follows it.
  if (currentAppVersion !== currentVersion || lastEvent?.status !== 'quit-and-install') return undefined;
  // Without a log the failure is still returned, with an empty reason. Otherwise the last four
  // lines that are not blank become the reason.
  const lines = existsSync(logPath)
    ? readFileSync(logPath, 'utf8')
        .split('\n')
        .filter((line) => line.trim())
    : [];
  return { reason: lines.slice(-SHOWN_LOG_LINES).join('\n'), logPath };
}

/*
 * Collects facts for error reports: which backend files are where they should be, and which events
 * the updater has recorded. Paths are built step by step from the resources folder to the bundled
 * folder, the runtime folder and the manifest, and an unknown step leaves those after it
 * undefined. File access goes by default through `unlessUnreadable`, which turns a failed read
 * into undefined.
 */
import { readFileSync, statSync } from 'node:fs';
import { join, posix, win32 } from 'node:path';
import { errorMessage, isRecord, parseJson, withoutAbsent } from '../../../common/values.ts';
import { BUNDLED_BACKEND_DIR } from './binary.ts';
import { type Details, textListOf, textOf } from './details.ts';

export const UPDATE_DIAGNOSTICS_FILE = 'auto-update-diagnostics.json';

/**
 * Replaces the running process and the file system where given. Platform, architecture and
 * executable path fall back to those of `process`, the version to `unknown` and the packaging flag
 * to false.
 */
export interface InstallEnvironment {
  appVersion?: string;
  platform?: string;
  arch?: string;
  execPath?: string;
  isPackaged?: boolean;
  resourcesPath?: string;
  stat?(path: string): { mtimeMs: number; size: number } | undefined;
  readFile?(path: string): string | undefined;
}

interface UpdateEvent {
  at: string;
  status: string;
}

export interface AutoUpdateDiagnostics {
  currentAppVersion: string;
  events: UpdateEvent[];
  lastEvent?: UpdateEvent;
  lastQuitAndInstallAt?: string;
}

/** For error reports: what is where the backend should be installed. */
export function collectBackendInstallDiagnostics(details: Details = {}, environment: InstallEnvironment = {}): Details {
  const { platform = process.platform, stat = statIfPresent, readFile = readIfPresent } = environment;
  // The separator follows the reported platform rather than the host, so `win32` facts get
  // backslashes on Linux too.
  const rules = platform === 'win32' ? win32 : posix;
  const below = (folder?: string, name?: string) => (folder && name ? rules.join(folder, name) : undefined);
  const modifiedAt = (path?: string) => (path ? stat(path)?.mtimeMs : undefined);
  // The name becomes the prefix of the keys, as in `binaryExists`. Without a path there are no
  // fields at all, which keeps an unknown place apart from a known place where nothing was found.
  function describeFile(name: 'binary' | 'manifest', path: string | undefined): Details {
    if (!path) return {};
    const status = stat(path);
    return {
      [`${name}Path`]: path,
      [`${name}Exists`]: status !== undefined,
      [`${name}MtimeMs`]: status?.mtimeMs,
      [`${name}Size`]: status?.size,
    };
  }

  // The failure's own record wins; an empty or non-text value in it falls back to the environment.
  const resourcesPath = textOf(details.resourcesPath) ?? environment.resourcesPath;
  const runtimeKey = textOf(details.runtimeKey);
  const binaryName = textOf(details.binaryName);
  const bundledDirPath = below(resourcesPath, BUNDLED_BACKEND_DIR);
  const runtimeDirPath = below(bundledDirPath, runtimeKey);
  const manifestPath = below(runtimeDirPath, 'manifest.json');
  // For the executable, the path that the lookup says it checked is preferred to the one derived
  // from the runtime folder, so the report describes the file that was really tried.
  return withoutAbsent({
    appVersion: environment.appVersion ?? 'unknown',
    arch: environment.arch ?? process.arch,
    execPath: environment.execPath ?? process.execPath,
    platform,
    isPackaged: environment.isPackaged ?? false,
    resourcesPath,
    runtimeKey,
    binaryName,
    bundledDirPath,
    runtimeDirPath,
    resourcesDirMtimeMs: modifiedAt(resourcesPath),
    runtimeDirMtimeMs: modifiedAt(runtimeDirPath),
    ...describeFile('binary', textOf(details.checkedBundledPath) ?? below(runtimeDirPath, binaryName)),
    ...describeFile('manifest', manifestPath),
    ...describeManifest(manifestPath && readFile(manifestPath)),
  });
}

/** For error reports: what the updater last did, since a broken installation often follows an update. */
export function readAutoUpdateDiagnostics(userDataPath: string): AutoUpdateDiagnostics | undefined {
  const file = parseJson(readIfPresent(join(userDataPath, UPDATE_DIAGNOSTICS_FILE)) ?? '');
  if (!isRecord(file) || typeof file.currentAppVersion !== 'string' || !Array.isArray(file.events)) return undefined;
  // A malformed event is dropped without losing the others, so `lastEvent` is the last well-formed
  // one, and undefined when there is none.
  const events = file.events.filter(isUpdateEvent);
  return withoutAbsent({
    currentAppVersion: file.currentAppVersion,
    events,
    lastEvent: events.at(-1),
    lastQuitAndInstallAt: textOf(file.lastQuitAndInstallAt),
  });
}

function describeManifest(text: string | undefined): Details {
  // An empty manifest gives no fields and no parse error, just like an unreadable one;
  // `manifestExists` and `manifestSize` tell the cases apart.
  if (!text) return {};
  try {
    const manifest: unknown = JSON.parse(text);
    if (!isRecord(manifest)) return {};
    return {
      manifestVersion: textOf(manifest.version),
      manifestGeneratedAt: textOf(manifest.generatedAt),
      manifestSourceType: textOf(manifest.sourceType),
      manifestFiles: textListOf(manifest.files),
    };
  } catch (error) {
    // Malformed JSON is itself a finding, so its message goes into the report instead of being
    // swallowed.
    return { manifestParseError: errorMessage(error) };
  }
}

function isUpdateEvent(value: unknown): value is UpdateEvent {
  return isRecord(value) && typeof value.at === 'string' && typeof value.status === 'string';
}

function statIfPresent(path: string) {
  return unlessUnreadable(() => statSync(path));
}

function readIfPresent(path: string) {
  return unlessUnreadable(() => readFileSync(path, 'utf8'));
}

function unlessUnreadable<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    // A report on a broken installation must not break on it.
    return undefined;
  }
}

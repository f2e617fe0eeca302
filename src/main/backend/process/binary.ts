import { execFileSync } from 'node:child_process';
import { existsSync, readdirSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { errorMessage } from '../../../common/values.ts';
import { isWindows } from './process-tree.ts';

export const BUNDLED_BACKEND_DIR = 'bundled-kestcore';
export const MAX_REPORTED_DIR_ENTRIES = 20;

const BACKEND_NAME = 'kestcore';
const LOOKUP_TOOL = isWindows ? 'where' : 'which';
const LOOKUP_LIMIT_MS = 5_000;
const LOOKUP_TEXT_LENGTH = 1_000;

export interface BackendLocation {
  isPackaged: boolean;
  /** The checkout, whose own backend an unpackaged build runs. */
  appPath: string;
  resourcesPath?: string;
  env?: NodeJS.ProcessEnv;
}

interface LookupDiagnostics extends Record<string, unknown> {
  runtimeKey: string;
  binaryName: string;
}

/** Throws an error whose `diagnostics` tell a damaged installation from other failures. */
export function resolveBinaryPath({ isPackaged, appPath, resourcesPath, env = process.env }: BackendLocation): string {
  const diagnostics: LookupDiagnostics = {
    runtimeKey: `${process.platform}-${process.arch}`,
    binaryName: isWindows ? `${BACKEND_NAME}.exe` : BACKEND_NAME,
    pathLookupCommand: `${LOOKUP_TOOL} ${BACKEND_NAME}`,
  };
  // An override that names no file fails to start, which says more than silently running another backend.
  if (env.KESTCORE_BINARY) return resolve(env.KESTCORE_BINARY);

  const path =
    (isPackaged ? undefined : ifExisting(join(appPath, 'bin', BACKEND_NAME))) ??
    (resourcesPath ? bundledPath(resourcesPath, diagnostics) : undefined) ??
    resolveFromSystemPath(env, diagnostics);
  if (path) return path;
  const message = `Cannot find "${BACKEND_NAME}" binary. Checked bundled location and system PATH.`;
  throw Object.assign(new Error(message), { diagnostics });
}

function bundledPath(resourcesPath: string, diagnostics: LookupDiagnostics): string | undefined {
  const bundledDir = join(resourcesPath, BUNDLED_BACKEND_DIR);
  const runtimeDir = join(bundledDir, diagnostics.runtimeKey);
  const checkedBundledPath = join(runtimeDir, diagnostics.binaryName);
  Object.assign(diagnostics, {
    resourcesPath,
    checkedBundledPath,
    bundledDirExists: existsSync(bundledDir),
    runtimeDirExists: existsSync(runtimeDir),
    resourcesDirEntries: listFolder(resourcesPath),
    runtimeDirEntries: listFolder(runtimeDir),
  });
  return ifExisting(checkedBundledPath);
}

function resolveFromSystemPath(env: NodeJS.ProcessEnv, diagnostics: LookupDiagnostics): string | undefined {
  try {
    const options = { env, encoding: 'utf8', stdio: 'pipe', timeout: LOOKUP_LIMIT_MS, windowsHide: true } as const;
    const output = execFileSync(LOOKUP_TOOL, [BACKEND_NAME], options).trim();
    diagnostics.pathLookupResult = output.slice(0, LOOKUP_TEXT_LENGTH);
    return ifExisting(output.split('\n')[0]?.trim() ?? '');
  } catch (error) {
    diagnostics.pathLookupError = errorMessage(error).slice(0, LOOKUP_TEXT_LENGTH);
    return undefined;
  }
}

/** Folders come first: they are what the diagnosis looks for, and the cut must not hide them. */
function listFolder(path: string): string[] | undefined {
  try {
    return readdirSync(path, { withFileTypes: true })
      .sort((one, other) => Number(other.isDirectory()) - Number(one.isDirectory()))
      .map((entry) => (entry.isDirectory() ? `${entry.name}/` : entry.name))
      .slice(0, MAX_REPORTED_DIR_ENTRIES);
  } catch {
    // The absent listing is the diagnosis.
    return undefined;
  }
}

function ifExisting(path: string): string | undefined {
  return existsSync(path) ? path : undefined;
}

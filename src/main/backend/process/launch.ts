import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { accessSync, closeSync, constants, mkdirSync, openSync, readSync } from 'node:fs';
import { FILE_THREADS } from '../../../common/backend-protocol.ts';
import type { StartDirs } from './types.ts';

/** Left to itself, V8 lets the space for new objects grow past 100 MB in a busy hour, and keeps it. */
const YOUNG_HEAP_LIMIT = '--max-semi-space-size=4';
const SHEBANG_BYTES = 128;

export interface SpawnFacts {
  port: number | undefined;
  dataDir: string;
  parentPid: number;
  appVersion: string;
  isPackaged: boolean;
  logDir?: string;
  workDir?: string;
  recoverCorruptedDatabase?: boolean;
}

export function buildSpawnArgs(facts: SpawnFacts, env = process.env): string[] {
  const { isPackaged } = facts;
  return [
    ['--port', String(facts.port ?? 0)],
    ['--data-dir', facts.dataDir],
    ['--parent-pid', String(facts.parentPid)],
    ['--log-level', env.KESTUI_LOG_LEVEL || (isPackaged ? 'info' : 'debug')],
    ['--app-version', facts.appVersion],
    isPackaged ? ['--managed-resources-mode', 'bundled'] : [],
    !isPackaged && env.KESTUI_DUMP_PROMPTS === '1' ? ['--dump-prompts'] : [],
    facts.logDir ? ['--log-dir', facts.logDir] : [],
    facts.workDir ? ['--work-dir', facts.workDir] : [],
    env.ORVEL_COMMERCIAL_ENABLED === '1' ? ['--identity-mode', 'orvel'] : ['--local'],
    facts.recoverCorruptedDatabase ? ['--recover-corrupted-database'] : [],
  ].flat();
}

export function buildSpawnEnv(dirs: StartDirs | undefined, hostEnv = process.env): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { UV_THREADPOOL_SIZE: FILE_THREADS, ...hostEnv };
  delete env.PREBUILDS_ONLY;
  if (!dirs) return env;
  return { ...env, KESTUI_CACHE_DIR: dirs.cacheDir, KESTUI_REZU_DIR: dirs.rezuDir, KESTUI_LOG_DIR: dirs.logDir };
}

export function ensureBackendStartupDirectory(path: string | undefined): void {
  if (!path?.trim()) return;
  mkdirSync(path, { recursive: true });
  accessSync(path, constants.W_OK);
}

/** In a process group of its own, so that the whole tree can be signalled. */
export function spawnBackend(
  binaryPath: string,
  args: string[],
  options: { cwd: string; env: NodeJS.ProcessEnv },
): ChildProcessWithoutNullStreams {
  const spawnOptions = { ...options, detached: process.platform !== 'win32', windowsHide: true };
  // The `node` on the search path may be too old for the backend, and Windows cannot start a script at all.
  return isNodeScript(binaryPath)
    ? spawn(process.execPath, [YOUNG_HEAP_LIMIT, binaryPath, ...args], spawnOptions)
    : spawn(binaryPath, args, spawnOptions);
}

function isNodeScript(path: string): boolean {
  const head = Buffer.alloc(SHEBANG_BYTES);
  try {
    const file = openSync(path, 'r');
    try {
      readSync(file, head);
    } finally {
      closeSync(file);
    }
  } catch {
    // Starting the file tells better than we could why it is of no use.
    return false;
  }
  return /^#!.*\bnode\b/.test(head.toString('latin1'));
}

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { logFailure } from '../../base/log/failures.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';

const SHELL_TIMEOUT_MS = 5_000;
const SHELL_PATIENCE_MS = 100;
const LOGIN_PATH_KEY = 'system.loginShellPath';
const MARKER = '__ORVEL_PATH__';

/** A program that the desktop starts lacks the PATH of the person's terminal, where their agents are found. */
export async function completeSearchPath(config: JsonStore, env = process.env): Promise<void> {
  if (process.platform === 'win32') {
    const { hydrateWindowsProcessPath } = await import('./windows-path.ts');
    await hydrateWindowsProcessPath(env);
    return;
  }
  const [loginPath, nvmFolders] = await Promise.all([getLoginPath(config, env), listNvmFolders(env)]);
  const login = splitPath(loginPath);
  // What only our own PATH has was put there on purpose by whoever started us, so it stays in front.
  const known = [...splitPath(env.PATH).filter((folder) => !login.includes(folder)), ...login];
  env.PATH = [...new Set([...nvmFolders.filter((folder) => !known.includes(folder)), ...known])].join(delimiter);
}

/** Many shells take a second to start. One that is slow answers for the next start, and its last answer serves now. */
function getLoginPath(config: JsonStore, env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const remembered = config.getSync(LOGIN_PATH_KEY);
  const fresh = readLoginShellPath(env).then((path) => {
    if (path && path !== remembered) config.set(LOGIN_PATH_KEY, path).catch(logFailure('[Orvel Rure] PATH not saved:'));
    return path;
  });
  if (typeof remembered !== 'string') return fresh;
  return Promise.race([fresh.then((path) => path ?? remembered), delay(SHELL_PATIENCE_MS, remembered)]);
}

/** Nothing when the shell is missing, fails or hangs: the inherited PATH has to do then. */
function readLoginShellPath(env: NodeJS.ProcessEnv): Promise<string | undefined> {
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  // Start-up files print what they like, hence the markers. Detached, an interactive shell leaves our terminal alone.
  const shell = spawn(env.SHELL || '/bin/sh', ['-ilc', `echo ${MARKER}; printenv PATH; echo ${MARKER}`], {
    env,
    detached: true,
    stdio: ['ignore', 'pipe', 'ignore'],
    timeout: SHELL_TIMEOUT_MS,
    killSignal: 'SIGKILL',
  });
  let output = '';
  shell.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text;
    const [, path, rest] = output.split(MARKER);
    if (rest !== undefined) resolve(path?.trim());
  });
  shell.once('error', () => resolve(undefined));
  shell.once('close', () => resolve(undefined));
  // A program that a start-up file left running can hold the output open after the shell is gone.
  setTimeout(resolve, SHELL_TIMEOUT_MS, undefined).unref();
  return promise;
}

async function listNvmFolders(env: NodeJS.ProcessEnv): Promise<string[]> {
  const versionsFolder = join(env.NVM_DIR || join(env.HOME || homedir(), '.nvm'), 'versions/node');
  // Most people have no nvm.
  const versions = await readdir(versionsFolder).catch(() => []);
  return versions.map((version) => join(versionsFolder, version, 'bin')).filter((folder) => existsSync(folder));
}

function splitPath(path = ''): string[] {
  return path.split(delimiter).filter(Boolean);
}

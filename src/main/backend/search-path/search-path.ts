import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { logFailure } from '../../base/log/failures.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';

/** Start-up files that load a version manager have taken 19 s beside our own start. */
const SHELL_TIMEOUT_MS = 60_000;
const FIRST_PATIENCE_MS = 5_000;
const PATIENCE_MS = 100;
const LOGIN_PATH_KEY = 'system.loginShellPath';
const MARKER = '__ORVEL_PATH__';

/**
 * A program that the desktop starts lacks the PATH of the person's terminal, where their agents are found. Many shells
 * take a second to tell it. A slow answer is not waited for, least of all when the last one is known: it sets PATH when
 * it comes, and `onLateChange` hears of it if that made a difference.
 */
export async function completeSearchPath(
  config: JsonStore,
  onLateChange: () => void,
  env = process.env,
): Promise<void> {
  if (process.platform === 'win32') {
    const { hydrateWindowsProcessPath } = await import('./windows-path.ts');
    await hydrateWindowsProcessPath(env);
    return;
  }
  const inherited = splitPath(env.PATH);
  const asking = readLoginShellPath(env);
  const nvmFolders = await listNvmFolders(env);
  const saved = config.getSync(LOGIN_PATH_KEY);
  const remembered = typeof saved === 'string' ? saved : undefined;
  let isLate = false;

  function setPath(loginPath: string | undefined): void {
    const login = splitPath(loginPath);
    // What only our own PATH has was put there on purpose by whoever started us, so it stays in front.
    const own = inherited.filter((folder) => !login.includes(folder));
    // Agents run with the Node.js that the terminal has. The others only help to find what was installed under them.
    const path = [...new Set([...own, ...login, ...nvmFolders])].join(delimiter);
    const isChanged = path !== env.PATH;
    env.PATH = path;
    if (isChanged && isLate) onLateChange();
  }

  const answered = asking.then((path) => {
    setPath(path ?? remembered);
    if (path && path !== remembered) config.set(LOGIN_PATH_KEY, path).catch(logFailure('[Orvel Rure] PATH not saved:'));
  });
  setPath(remembered);
  const patienceMs = remembered === undefined ? FIRST_PATIENCE_MS : PATIENCE_MS;
  await Promise.race([answered, delay(patienceMs, undefined, { ref: false })]);
  isLate = true;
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

/** Newest first, for people whose shell loads nvm only when it is used. */
async function listNvmFolders(env: NodeJS.ProcessEnv): Promise<string[]> {
  const versionsFolder = join(env.NVM_DIR || join(env.HOME || homedir(), '.nvm'), 'versions/node');
  // Most people have no nvm.
  const versions = await readdir(versionsFolder).catch(() => []);
  return versions
    .sort((a, b) => b.localeCompare(a, 'en', { numeric: true }))
    .map((version) => join(versionsFolder, version, 'bin'))
    .filter((folder) => existsSync(folder));
}

function splitPath(path = ''): string[] {
  return path.split(delimiter).filter(Boolean);
}

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { Duplex } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import type { DesktopOptions } from '../types.ts';
import { hasErrorCode } from '../values.ts';
import { withTimeout } from '../waiting.ts';
import { type Connection, connectPipe, ignoreIfGone } from './connection.ts';
import { parseGpuExit } from './gpu-exits.ts';
import { getLocaleVariables } from './locale.ts';
import { findProfileFolder, isProfileInUse, prepareProfile } from './profile.ts';

const START_TIMEOUT_MS = 60_000;
const STOP_GRACE_MS = 3_000;
const PROFILE_WAIT_MS = 8_000;
const PROFILE_RETRY_MS = 100;
const KEPT_OUTPUT_CHARACTERS = 2_000;
/** How a browser ends that finds its profile in use. */
const PROFILE_BUSY_EXIT_CODES = [0, 21, 24];

type LaunchOptions = Pick<
  DesktopOptions,
  'browserPaths' | 'profileFolder' | 'defaultZoom' | 'exposesDevtools' | 'onGpuProcessGone'
>;

export interface Browser extends Connection {
  path: string;
  profileFolder: string;
  processId: number;
  devtoolsAddress: string | undefined;
  /** Resolves with its exit code; null for a browser that was killed. */
  exited: Promise<number | null>;
  stop(): Promise<void>;
}

interface ChosenBrowser extends Omit<LaunchOptions, 'browserPaths'> {
  path: string;
}

class ProfileBusyError extends Error {}

/** Browsers that did not start. In this run, they are asked last. */
const failed = new Set<string>();

/**
 * Starts the first browser that can. It ends by itself when its pipe closes, so it does not outlive even a killed
 * application.
 */
export async function launchBrowser(
  options: LaunchOptions,
  getArguments: (profileFolder: string) => string[],
): Promise<Browser> {
  const errors: unknown[] = [];
  const paths = options.browserPaths.toSorted((a, b) => Number(failed.has(a)) - Number(failed.has(b)));
  for (const path of paths) {
    const profileFolder = findProfileFolder(path, options.profileFolder);
    try {
      return await launch({ ...options, path, profileFolder }, getArguments(profileFolder));
    } catch (error) {
      // Any other browser would find the same.
      if (error instanceof ProfileBusyError) throw error;
      failed.add(path);
      errors.push(error);
    }
  }
  const messages = errors.map((error) => (error instanceof Error ? error.message : String(error)));
  throw Object.assign(new Error(messages.join('\n'), { cause: errors[0] }), { code: 'BROWSER_FAILED' });
}

async function launch(options: ChosenBrowser, args: string[]): Promise<Browser> {
  prepareProfile(options.profileFolder, options.defaultZoom);
  const deadline = performance.now() + PROFILE_WAIT_MS;
  for (;;) {
    const isInUse = await isProfileInUse(options.profileFolder);
    try {
      return await spawnBrowser(options, args);
    } catch (error) {
      if (!(error instanceof ProfileBusyError)) throw error;
      // A browser that may not write into the folder takes that for a busy profile too.
      if (!isInUse) throw error.cause;
      // Right after a restart, the browser of the former run may still be closing.
      if (performance.now() > deadline) throw error;
      await delay(PROFILE_RETRY_MS);
    }
  }
}

async function spawnBrowser(options: ChosenBrowser, args: string[]): Promise<Browser> {
  // In a group of its own, so that Control+C in a terminal reaches only the application, which then quits in order.
  const child = spawn(options.path, args, {
    env: { ...process.env, ...getLocaleVariables() },
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    detached: process.platform !== 'win32',
  });
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve));
  await once(child, 'spawn');
  const { pid: processId, stdio } = child;
  const [, , errors, commands, answers] = stdio;
  if (!processId || !errors || !(commands instanceof Duplex) || !(answers instanceof Duplex)) {
    throw new Error('The browser was started without its pipes');
  }

  let isStopping = false;
  let output = '';
  const listening = Promise.withResolvers<string | undefined>();
  if (!options.exposesDevtools) listening.resolve(undefined);
  errors.setEncoding('utf8').on('data', (text: string) => {
    const host = /DevTools listening on ws:\/\/([^/]+)\//.exec(output + text)?.[1];
    if (host) listening.resolve(`http://${host}`);
    output = (output + text).slice(-KEPT_OUTPUT_CHARACTERS);
  });

  createInterface(errors).on('line', (line) => {
    const exit = parseGpuExit(line);
    if (exit && !isStopping) options.onGpuProcessGone?.(exit);
  });

  const connection = connectPipe(commands, answers);

  async function stop(): Promise<void> {
    isStopping = true;
    const timer = setTimeout(() => killGroup(child), STOP_GRACE_MS);
    void connection.browser.send('Browser.close').catch(ignoreIfGone);
    await exited;
    clearTimeout(timer);
  }
  // Helpers that linger would go on writing into the profile.
  child.once('exit', () => killGroup(child));

  try {
    const discovering = connection.browser.send('Target.setDiscoverTargets', { discover: true });
    const ready = Promise.all([listening.promise, discovering]);
    const [devtoolsAddress] = await withTimeout(ready, START_TIMEOUT_MS, 'Starting the browser');
    const { path, profileFolder } = options;
    return { ...connection, path, profileFolder, processId, devtoolsAddress, exited, stop };
  } catch (cause) {
    await stop();
    const failure = new Error(`The browser ${options.path} did not start.\n${output}`.trim(), { cause });
    if (PROFILE_BUSY_EXIT_CODES.some((code) => code === child.exitCode)) {
      throw new ProfileBusyError(`Another browser is using ${options.profileFolder}`, { cause: failure });
    }
    throw failure;
  }
}

function killGroup(child: ChildProcess): void {
  try {
    if (process.platform === 'win32' || !child.pid) child.kill('SIGKILL');
    else process.kill(-child.pid, 'SIGKILL');
  } catch (error) {
    // The group is empty; macOS says so with EPERM while its last members wait to be collected.
    if (!hasErrorCode(error, 'ESRCH', 'EPERM')) throw error;
  }
}

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { Duplex } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import type { DesktopOptions } from '../types.ts';
import { hasErrorCode } from '../values.ts';
import { withTimeout } from '../waiting.ts';
import { type Connection, connectPipe, ignoreIfGone } from './connection.ts';
import { parseGpuExit } from './gpu-exits.ts';

const START_TIMEOUT_MS = 60_000;
const STOP_GRACE_MS = 3_000;
const PROFILE_WAIT_MS = 8_000;
const PROFILE_RETRY_MS = 100;
const KEPT_OUTPUT_CHARACTERS = 2_000;
/** How a browser ends that finds its profile in use. */
const PROFILE_BUSY_EXIT_CODES = [0, 21, 24];
const ZOOM_PER_LEVEL = 1.2;

const FIRST_PREFERENCES = {
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  signin: { allowed: false },
};

type LaunchOptions = Pick<
  DesktopOptions,
  'browserPath' | 'profileFolder' | 'defaultZoom' | 'exposesDevtools' | 'onGpuProcessGone'
>;

export interface Browser extends Connection {
  processId: number;
  devtoolsAddress: string | undefined;
  /** Resolves with its exit code; null for a browser that was killed. */
  exited: Promise<number | null>;
  stop(): Promise<void>;
}

class ProfileBusyError extends Error {}

/** The browser ends by itself when its pipe closes, so it does not outlive even a killed application. */
export async function launchBrowser(options: LaunchOptions, args: string[]): Promise<Browser> {
  prepareProfile(options);
  const deadline = performance.now() + PROFILE_WAIT_MS;
  for (;;) {
    try {
      return await spawnBrowser(options, args);
    } catch (error) {
      // Right after a restart, the browser of the former run may still be closing.
      if (!(error instanceof ProfileBusyError) || performance.now() > deadline) throw error;
      await delay(PROFILE_RETRY_MS);
    }
  }
}

function prepareProfile({ profileFolder: folder, defaultZoom = 1 }: LaunchOptions): void {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 });
  const file = join(folder, 'Default', 'Preferences');
  if (existsSync(file)) return;
  const partition = { default_zoom_level: { x: Math.log(defaultZoom) / Math.log(ZOOM_PER_LEVEL) } };
  writeFileSync(file, JSON.stringify({ ...FIRST_PREFERENCES, partition }));
}

async function spawnBrowser(options: LaunchOptions, args: string[]): Promise<Browser> {
  // In a group of its own, so that Control+C in a terminal reaches only the application, which then quits in order.
  const child = spawn(options.browserPath, args, {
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
    return { ...connection, processId, devtoolsAddress, exited, stop };
  } catch (cause) {
    await stop();
    if (PROFILE_BUSY_EXIT_CODES.some((code) => code === child.exitCode)) {
      throw new ProfileBusyError(`Another browser is using ${options.profileFolder}`, { cause });
    }
    throw new Error(`The browser ${options.browserPath} did not start.\n${output}`.trim(), { cause });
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

import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import type { TestRunAddresses } from '../../src/main/modes/test-run.ts';
import { createBackendClient } from './backend-client.ts';
import { listProcesses } from './processes.ts';
import { createTemporaryFolder } from './temporary-folder.ts';
import { waitFor } from './wait-for.ts';

const ENTRY = join(import.meta.dirname, '../../src/main/main.ts');
export const START_TIMEOUT_MS = 60_000;
/** Nothing opens on the desktop of the person who runs the tests. */
const HIDDEN = {
  KESTUI_E2E_HIDDEN: '1',
  DISPLAY: '',
  WAYLAND_DISPLAY: '',
  DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere',
};

export interface ApplicationOptions {
  /** Given, it outlives the application, so that another one can start on it. Else a temporary folder. */
  userDataDir?: string;
  /** Reaches the backend and its agents too. `{ KESTUI_E2E_HIDDEN: '0', DISPLAY }` gives a real window. */
  env?: NodeJS.ProcessEnv;
  args?: string[];
  /** Goes the way a person does, with its look at packages, browser and build. */
  isThroughNpm?: boolean;
  /** Starts another copy than the checkout's. */
  command?: string[];
}

export type TestApplication = Awaited<ReturnType<typeof startApplication>>;

/**
 * Starts the real host, backend and browser without a display, and resolves when the window has loaded. The page
 * must have been built (into `ORVEL_WINDOW_DIR`, when set): `await using app = await startApplication()`.
 * Playwright does not know of the page zoom, so at the standard 95 % its screenshots have an empty margin.
 */
export async function startApplication(options: ApplicationOptions = {}) {
  const host = startHost(options);
  try {
    const addresses = await waitFor('the window to load', host.readAddresses, START_TIMEOUT_MS);
    const browser = await chromium.connectOverCDP(addresses.devtools);
    const pages = browser.contexts().flatMap((context) => context.pages());
    const page = pages.find((candidate) => candidate.url().startsWith('http://127.0.0.1:'));
    if (!page) throw new Error(`The application has no window:\n${host.getOutput()}`);
    // Unless somebody listens, Playwright answers the page's questions itself and races the host for the close guard.
    page.on('dialog', () => {});

    return {
      ...host,
      page,
      visit: (route: string) => page.evaluate((hash) => location.assign(hash), `#${route}`),
      currentRoute: () => new URL(page.url()).hash.slice(1),
      /** The backend as the desktop user sees it: `call`, `request` and `openSocket`. */
      get backend() {
        const { backendPort, backendSecret } = host.readAddresses() ?? addresses;
        return createBackendClient(backendPort, backendSecret);
      },
    };
  } catch (error) {
    await host.stop();
    throw error;
  }
}

/** The host's process alone, for tests of starts that do not lead to a window. */
export function startHost({ userDataDir, env, args = [], isThroughNpm, command: copy }: ApplicationOptions = {}) {
  const temporary = createTemporaryFolder();
  const folder = userDataDir ?? temporary.path;
  const addressFile = join(folder, 'e2e.json');
  rmSync(addressFile, { force: true });

  const testEnv = { ...HIDDEN, KESTUI_E2E_TEST: '1', ORVEL_REZU_USER_DATA_DIR: folder };
  const [command = '', ...entry] = copy ?? (isThroughNpm ? ['npm', 'start', '--'] : [process.execPath, ENTRY]);
  const child = spawn(command, [...entry, ...args], {
    env: { ...process.env, ...testEnv, LANGUAGE: 'en_US', ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  // The last lines may arrive after the exit.
  const exited = once(child, 'close').then(() => child.exitCode);
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text: string) => {
      output += text;
    });
  }

  function readAddresses(): TestRunAddresses | undefined {
    if (child.exitCode !== null || child.signalCode !== null) throw new Error(`The host ended:\n${output}`);
    return existsSync(addressFile) ? JSON.parse(readFileSync(addressFile, 'utf8')) : undefined;
  }

  /** Every process that was started for this user-data folder: the backend, the browser and its helpers. */
  const listOwnProcesses = () => listProcesses().filter(({ command }) => command.includes(`${folder}/`));

  /** As they are now: a backend that crashed comes back under another id. */
  function getPids() {
    const own = listOwnProcesses();
    const host = isThroughNpm ? own.find(({ command }) => command.includes('--parent-pid'))?.parentPid : child.pid;
    const children = own.filter(({ parentPid }) => parentPid === host);
    const find = (flag: string) => children.find(({ command }) => command.includes(flag))?.pid;
    return { host, backend: find('--parent-pid'), browser: find('--user-data-dir') };
  }

  /** "SIGTERM" is an ordinary quit, "SIGKILL" a crash. Resolves when nothing of the application is left. */
  async function stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<void> {
    // npm runs its scripts in a shell, which passes no signal on.
    const host = isThroughNpm && getPids().host;
    if (host) process.kill(host, signal);
    else child.kill(signal);
    await exited;
    await waitFor('the backend and the browser to end', () => listOwnProcesses().length === 0);
    temporary.remove();
  }

  return {
    userDataDir: folder,
    /** Resolves with the host's exit code. */
    exited,
    readAddresses,
    getPids,
    /** What the host and the backend have logged. */
    getOutput: () => output,
    stop,
    [Symbol.asyncDispose]: () => stop(),
  };
}

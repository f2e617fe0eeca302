import { chmodSync, existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { installation } from '../../src/main/base/platform/installation.ts';
import { findBrowsers } from '../../src/runtime/index.ts';
import { type ApplicationOptions, startHost } from './application.ts';
import { startDisplay } from './display.ts';
import { listProcesses } from './processes.ts';
import { writeFiles } from './temporary-folder.ts';
import { waitFor } from './wait-for.ts';

const START_TIMEOUT_MS = 120_000;

/**
 * The application outside test mode, in which alone it updates itself: on a display, with `home` as its home. A
 * browser that opens a debugging port lets the test follow it through restarts.
 */
export async function startUpdatingApplication(home: string, options: ApplicationOptions) {
  const display = await startDisplay();
  const userDataDir = join(home, 'data');
  const portFile = join(userDataDir, 'browser/DevToolsActivePort');
  const [browser] = findBrowsers({
    preferred: process.env.ORVEL_BROWSER,
    downloadFolder: installation.browserDownloadFolder,
  });
  writeFiles(home, { browser: `#!/bin/sh\nexec '${browser}' --remote-debugging-port=0 "$@"\n` });
  chmodSync(join(home, 'browser'), 0o755);
  const guards = { KESTUI_E2E_TEST: '', CI: '', GITHUB_ACTIONS: '' };
  const places = {
    HOME: home,
    XDG_CONFIG_HOME: '',
    XDG_DATA_HOME: '',
    DISPLAY: display.name,
    ORVEL_BROWSER: join(home, 'browser'),
  };
  const host = startHost({ ...options, userDataDir, env: { ...guards, ...places, ...options.env } });

  const listOwn = () => listProcesses().filter(({ command }) => command.includes(`${home}/`));
  const findBackend = () => listOwn().find(({ command }) => command.includes('--parent-pid'));

  /** The window of the next start. */
  async function nextWindow(): Promise<Page> {
    const readPort = () => existsSync(portFile) && /^(\d+)\n/.exec(readFileSync(portFile, 'utf8'))?.[1];
    const port = await waitFor('the browser', readPort, START_TIMEOUT_MS);
    rmSync(portFile);
    // Playwright holds new pages back until it has prepared them, which would disturb the host's own preparation.
    const listPages = async () => (await fetch(`http://127.0.0.1:${port}/json`)).text();
    await waitFor('the window', async () => (await listPages()).includes('#/'), START_TIMEOUT_MS);
    const pages = (await chromium.connectOverCDP(`http://127.0.0.1:${port}`)).contexts().flatMap((one) => one.pages());
    const page = pages.find((candidate) => candidate.url().includes('#/'));
    if (!page) throw new Error(`The application has no window:\n${host.getOutput()}`);
    page.on('dialog', () => {});
    return page;
  }

  async function stop(): Promise<void> {
    // After an update the host is no child of ours.
    const successor = findBackend()?.parentPid;
    if (successor && successor > 1) process.kill(successor);
    await host.stop();
    await waitFor('the application to end', () => listOwn().length === 0);
    display[Symbol.dispose]();
  }

  return { ...host, nextWindow, findBackend, [Symbol.asyncDispose]: stop };
}

/** Calls the backend as the window does. */
export function callBackend(page: Page, path: string, body?: object): Promise<string> {
  const request = body && {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  };
  return page.evaluate(async (call) => (await fetch(call.path, call.request)).text(), { path, request });
}

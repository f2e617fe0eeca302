import assert from 'node:assert/strict';
import type { RequestListener } from 'node:http';
import { join } from 'node:path';
import { installation } from '../../src/main/base/platform/installation.ts';
import {
  type DesktopOptions,
  findBrowsers,
  startDesktop,
  type WindowEvents,
  type WindowOptions,
} from '../../src/runtime/index.ts';
import { startTestSite } from './site.ts';

/** Lets a test run scripts in the page through the window's own messages. They see `host`. */
const EVALUATOR = `host.on('evaluate', async ({ id, script }) => {
  const result = await new Promise((resolve) => resolve(eval(script))).catch((error) => 'threw: ' + error.message);
  host.invoke('evaluated', { id, result });
});`;

export function findTestBrowser(): string {
  const downloadFolder = installation.browserDownloadFolder;
  const [browserPath] = findBrowsers({ preferred: process.env.ORVEL_BROWSER, downloadFolder });
  assert.ok(browserPath, 'The tests need a browser');
  return browserPath;
}

export function getDesktopOptions(folder: string, site: DesktopOptions['site']): DesktopOptions {
  const profileFolder = join(folder, 'profile');
  return {
    browserPaths: [findTestBrowser()],
    profileFolder,
    appId: 'test',
    site,
    permissions: ['microphone', 'clipboard-write'],
    isHeadless: true,
  };
}

export type TestDesktop = Awaited<ReturnType<typeof startTestDesktop>>;

/** A real browser on a test site. */
export async function startTestDesktop(overrides: Partial<DesktopOptions> = {}, answer?: RequestListener) {
  await using stack = new AsyncDisposableStack();
  const { site, folder } = stack.use(await startTestSite(answer));
  const desktop = await startDesktop({ ...getDesktopOptions(folder, site), ...overrides });
  stack.defer(desktop.stop);

  /** A window with the page loaded. */
  async function openWindow(options: Partial<WindowOptions> = {}) {
    const bounds = { x: 50, y: 60, width: 1000, height: 700 };
    const startScript = EVALUATOR + (options.startScript ?? '');
    const window = await desktop.createWindow({ title: 'Test', bounds, ...options, startScript });
    const answers: ((result: unknown) => void)[] = [];
    window.handle('evaluated', (payload) => {
      const { id, result } = Object(payload);
      answers[id]?.(result);
    });
    await window.load('/');

    return {
      window,
      evaluate: (script: string) =>
        new Promise((resolve) => window.send('evaluate', { id: answers.push(resolve) - 1, script })),
      /** A list that grows with the first value of each such event. */
      record<Name extends keyof WindowEvents>(name: Name) {
        const seen: WindowEvents[Name][0][] = [];
        window.on(name, (...values) => seen.push(values[0]));
        return seen;
      },
      async [Symbol.asyncDispose]() {
        // Not waited for, because the page may hang.
        void window.setCloseGuard(false);
        await window.close();
      },
    };
  }

  const running = stack.move();
  return { desktop, site, folder, openWindow, [Symbol.asyncDispose]: () => running.disposeAsync() };
}

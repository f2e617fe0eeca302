import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import { START_TIMEOUT_MS, startApplication, startHost, type TestApplication } from '../support/application.ts';
import { findTestBrowser } from '../support/desktop.ts';
import { NEEDS_DISPLAY, startDisplay } from '../support/display.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const isBackendReachable = (page: Page) => page.evaluate(async () => (await fetch('/api/settings')).ok);

/** Outside a test run nothing can steer the window, so this page reports to the host's log. Its first link minimises it. */
const REPORTING_PAGE = `<script>
  const call = (name, data) => hostAPI.emit('subscribe-' + name, { id: name, data });
  const report = (tag, message) => call('app.write-renderer-log', { tag, message });
  document.onvisibilitychange = () => report('visibility', document.visibilityState);
  hostAPI.on(async ({ value }) => {
    const { name, data } = JSON.parse(value);
    if (name !== 'deep-link.received') return;
    await report('link', data.params.route);
    if (data.params.route.endsWith('one')) call('window-controls:minimize');
    if (!data.params.route.endsWith('two')) return;
    while (document.hidden) await new Promise((seen) => document.addEventListener('visibilitychange', seen));
    await report('state', 'visible, and hanging from now on');
    for (;;);
  });
</script>`;

function killBackend(app: TestApplication): number {
  const { backend } = app.getPids();
  assert.ok(backend);
  process.kill(backend, 'SIGKILL');
  return backend;
}

async function beginAssistant({ page, visit }: TestApplication): Promise<void> {
  await visit('/assistants');
  await page.locator('main').getByRole('button', { name: 'Create Assistant' }).click();
  await page.getByRole('menuitem', { name: 'Create manually' }).click();
  await page.getByLabel('Name', { exact: true }).fill('Editor');
}

describe('the application', { concurrency: 2 }, () => {
  test('brings a killed backend back without a reload, three times in a minute, and then says that it is gone', async () => {
    await using app = await startApplication();
    const loadedAt = await app.page.evaluate(() => performance.timeOrigin);
    const countRestarts = () => app.getOutput().match(/\[kestcore\] (ready signal received|health ready)/g)?.length;
    for (const starts of [2, 3, 4]) {
      killBackend(app);
      await waitFor('the backend to be back', () => countRestarts() === starts);
      assert.ok(await isBackendReachable(app.page));
    }
    assert.equal(await app.page.evaluate(() => performance.timeOrigin), loadedAt);

    await beginAssistant(app);
    killBackend(app);
    await waitFor('the host to give up', () => app.getOutput().includes('restart limit exceeded'));
    assert.equal(app.getPids().backend, undefined);
    await app.page.getByRole('dialog').getByRole('button', { name: 'Restart App' }).click();
    // A question below that dialog would leave no way out.
    await app.page.getByRole('dialog').getByRole('button', { name: 'Confirm Exit' }).click({ trial: true });
  });

  test('leaves no process behind when its host is killed, and starts again', async () => {
    using folder = createTemporaryFolder();
    await using app = await startApplication({ userDataDir: folder.path });
    assert.ok(app.getPids().backend && app.getPids().browser);
    await app.stop('SIGKILL');

    await using next = await startApplication({ userDataDir: folder.path });
    assert.ok(await isBackendReachable(next.page));
  });

  test('keeps a half-written message when it quits', async () => {
    using folder = createTemporaryFolder();
    const findText = (app: TestApplication) => app.page.getByTestId('guid-input');
    {
      await using app = await startApplication({ userDataDir: folder.path });
      await findText(app).fill('Dear all,');
      await app.page.waitForFunction(() => JSON.stringify(localStorage).includes('Dear all,'));
    }
    await using next = await startApplication({ userDataDir: folder.path });
    await waitFor('the text', async () => (await findText(next).inputValue()) === 'Dear all,');
  });

  test('has what was typed seconds before a crash', async () => {
    using folder = createTemporaryFolder();
    const stored = join(folder.path, 'browser/Default/Local Storage/leveldb');
    const isOnDisk = (text: string) =>
      readdirSync(stored).some((name) => name.endsWith('.log') && readFileSync(join(stored, name)).includes(text));
    const text = 'Dear all, thank you';
    {
      await using app = await startApplication({ userDataDir: folder.path });
      const input = app.page.getByTestId('guid-input');
      // The browser writes a first change soon in any case.
      for (const written of ['Dear', 'Dear all,', text]) {
        await input.fill(written);
        await waitFor(`"${written}" on the disk`, () => isOnDisk(written));
      }
      process.kill(Number(app.getPids().browser), 'SIGKILL');
      await app.stop('SIGKILL');
    }
    await using next = await startApplication({ userDataDir: folder.path });
    await waitFor('the text', async () => (await next.page.getByTestId('guid-input').inputValue()) === text);
  });

  test('has its window back when its browser dies in the middle of an update, and its backend goes on', async () => {
    using folder = createTemporaryFolder();
    const program = join(folder.path, 'browser');
    writeFileSync(program, `#!/bin/sh\nexec '${findTestBrowser()}' "$@"\n`, { mode: 0o755 });
    await using app = await startApplication({ env: { ORVEL_BROWSER: program } });
    const { backend, browser } = app.getPids();
    renameSync(program, `${program}.old`);
    process.kill(Number(browser), 'SIGKILL');
    await waitFor('a failed start', () => app.getOutput().includes('Failed to open the window again'));
    renameSync(`${program}.old`, program);
    const hasNewPage = () => app.getOutput().match(/did-finish-load/g)?.length === 2;
    await waitFor('a new page', hasNewPage, START_TIMEOUT_MS);
    assert.equal(app.getPids().backend, backend);
    assert.notEqual(app.getPids().browser, browser);
  });

  test('asks before a half-written assistant goes with its window, but not when the session ends', async () => {
    await using app = await startApplication();
    await beginAssistant(app);
    const stay = app.page.getByRole('dialog').getByRole('button', { name: 'Continue Editing' });
    // The page asks the host to guard the window, and the host arms it a moment later.
    await app.page.waitForFunction(() => !dispatchEvent(new Event('beforeunload', { cancelable: true })));
    await app.page.close({ runBeforeUnload: true });
    await stay.click();
    // The answered question fades for a moment.
    await stay.waitFor({ state: 'hidden' });
    await app.page.close({ runBeforeUnload: true });
    await stay.waitFor();
    await app.stop('SIGTERM');
    assert.equal(await app.exited, 0);
  });

  for (const [how, end] of Object.entries<(app: TestApplication) => unknown>({
    'on a signal': (app) => app.stop(),
    'when its window is closed': (app) => app.page.close(),
  })) {
    test(`quits in order ${how}`, async () => {
      await using app = await startApplication();
      await end(app);
      assert.equal(await app.exited, 0);
      assert.equal(app.getPids().backend, undefined);
      assert.match(app.getOutput(), /before-quit[\s\S]*will-quit[\s\S]*quit \(exitCode=0\)/);
      assert.doesNotMatch(app.getOutput(), /Failed to|timed out|uncaughtException|unhandledRejection/);
    });
  }

  test('answers nobody but its own window and host', async () => {
    await using app = await startApplication();
    assert.equal((await fetch(`${app.backend.url}/api/settings`)).status, 401);

    // The same browser, with the window's cookie in it, on a page of another port.
    const foreign = await app.page.context().newPage();
    await foreign.goto(`${app.backend.url}/health`);
    const { origin } = new URL(app.page.url());
    const refusal = foreign.waitForResponse(`${origin}/api/settings`);
    const reach = await foreign.evaluate(async (origin) => {
      await fetch(`${origin}/api/settings`, { mode: 'no-cors', credentials: 'include' }).catch(() => {});
      const socket = new WebSocket(`${origin}/ws`);
      const opened = await new Promise((resolve) => {
        socket.onopen = () => resolve(true);
        socket.onerror = () => resolve(false);
      });
      return { opened, hasHostApi: 'hostAPI' in globalThis };
    }, origin);
    assert.deepEqual(reach, { opened: false, hasHostApi: false });
    assert.equal((await refusal).status(), 403);
  });

  test(
    'started again, brings its window forward, or a new one when that hangs, and hands it the link',
    NEEDS_DISPLAY,
    async () => {
      using folder = createTemporaryFolder();
      using display = await startDisplay();
      writeFileSync(join(folder.path, 'index.html'), REPORTING_PAGE);
      const env = {
        DISPLAY: display.name,
        ORVEL_WINDOW_DIR: folder.path,
        KESTUI_E2E_TEST: '0',
        ORVEL_REZU_UPDATE_TEST: '1',
      };
      const start = (link: string) => startHost({ userDataDir: join(folder.path, 'data'), env, args: [link] });

      await using first = start('orvel-rure://navigate?route=/conversation/one');
      const waitForReport = (pattern: RegExp) =>
        waitFor(String(pattern), () => pattern.test(first.getOutput()), 60_000);
      await waitForReport(/Renderer:link] \/conversation\/one[\s\S]*Renderer:visibility] hidden/);

      const second = start('orvel-rure://navigate?route=/conversation/two');
      assert.equal(await second.exited, 0);
      assert.doesNotMatch(second.getOutput(), /kestcore/);
      await waitForReport(/Renderer:link] \/conversation\/two[\s\S]*Renderer:state] visible/);

      // The page hangs, and its window cannot even be closed.
      const third = start('orvel-rure://navigate?route=/conversation/three');
      await waitForReport(
        /Renderer:link] \/conversation\/two[\s\S]*did-finish-load[\s\S]*Renderer:link] \/conversation\/three/,
      );
      await Promise.all([first.stop(), second.stop(), third.stop()]);
    },
  );

  test('ends without a complaint when its window is closed as soon as it is seen', NEEDS_DISPLAY, async () => {
    using display = await startDisplay();
    const env = { DISPLAY: display.name, KESTUI_E2E_TEST: '0', ORVEL_REZU_UPDATE_TEST: '1' };
    const control = (...args: string[]) =>
      execFileSync('wmctrl', args, { env: { ...process.env, ...env }, encoding: 'utf8' });
    await using host = startHost({ env });
    const [id = ''] = (await waitFor('the window', () => control('-l') || undefined, START_TIMEOUT_MS)).split(' ');
    control('-i', '-c', id);
    assert.equal(await host.exited, 0);
    assert.doesNotMatch(host.getOutput(), /initialization failed/);
  });

  test('says in one sentence that it needs a display', { skip: process.platform !== 'linux' }, async () => {
    await using host = startHost({ env: { KESTUI_E2E_HIDDEN: '0', DISPLAY: '', WAYLAND_DISPLAY: '' } });
    assert.equal(await host.exited, 1);
    assert.match(host.getOutput(), /^There is no display to open a window on: .*\n$/);
  });

  test('prints its version without starting anything', async () => {
    await using host = startHost({ args: ['--version'] });
    assert.equal(await host.exited, 0);
    assert.match(host.getOutput(), /^\d+\.\d+\.\d+\n$/);
    assert.deepEqual(readdirSync(host.userDataDir), []);
  });
});

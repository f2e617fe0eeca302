/*
 * Starts the real application, calls its host providers from inside the page and compares what
 * comes back with what the application leaves behind. The first three tests start applications of
 * their own, because they restart on the same data folder, provoke a failing start or need the
 * application's own page. The tests in the group at the end share one application, so a setting
 * made by one of them still holds for those after it. Effects are read from answers, recorded host
 * events, the config on disk and the process output; those that arrive late are polled with
 * waitFor.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import type { Page } from 'playwright-core';
import { isRecord } from '../../src/common/values.ts';
import { JsonFileBuilder } from '../../src/main/base/storage/json-store.ts';
import { STORAGE_PATH } from '../../src/main/base/storage/paths.ts';
import { startApplication, type TestApplication } from '../support/application.ts';
import { callHost, recordHostEvents } from '../support/host-calls.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

/** An empty page, so that only the test calls the host. */
function startWithEmptyPage(folder: string): Promise<TestApplication> {
  // The page and the data lie side by side in one folder, so a second start with that folder finds
  // what the first one saved. With recursive, mkdirSync does not throw when the page folder is
  // already there.
  const pageFolder = join(folder, 'page');
  mkdirSync(pageFolder, { recursive: true });
  writeFileSync(join(pageFolder, 'index.html'), '<!doctype html><p>Empty</p>');
  return startApplication({ userDataDir: join(folder, 'data'), env: { ORVEL_WINDOW_DIR: pageFolder } });
}

/**
 * Moves and sizes the native window through the DevTools protocol. The bounds belong to a window
 * and not to a page, so the window id has to be asked for first.
 */
async function changeWindow(page: Page, bounds: { left: number; top: number; width: number; height: number }) {
  const session = await page.context().newCDPSession(page);
  const { windowId } = await session.send('Browser.getWindowForTarget');
  await session.send('Browser.setWindowBounds', { windowId, bounds });
}

/**
 * Comparing by prefix lets a caller leave out the place: '1120x640' accepts that size anywhere on
 * the screen, while '900x700+40+50' also fixes left and top.
 */
const waitForBounds = (page: Page, expected: string) =>
  page.waitForFunction((start) => `${outerWidth}x${outerHeight}+${screenX}+${screenY}`.startsWith(start), expected);

test("the next start has the window's place, zoom, language and close-to-tray, but not the login size", async () => {
  using folder = createTemporaryFolder();
  {
    // The application is disposed of at the end of this block, so it has stopped before the second
    // start opens the same data folder.
    await using app = await startWithEmptyPage(folder.path);
    const { page, backend } = app;
    // The answer is the factor really applied: 5 is cut down to 1.3. One press of Control+- then
    // gives 1.25, the value that the second start must show.
    assert.equal(await callHost(page, 'app.set-zoom-factor', { factor: 5 }), 1.3);
    await page.keyboard.press('Control+-');
    await waitFor('the smaller zoom', async () => (await callHost(page, 'app.get-zoom-factor')) === 1.25);
    await callHost(page, 'system-settings:set-close-to-tray', { enabled: true });
    // The whole object is compared, so the backend's client settings hold this one key and the
    // zoom is not among them.
    assert.deepEqual(await backend.call('GET', '/api/settings/client'), { 'system.closeToTray': true });
    await backend.call('PATCH', '/api/settings', { language: 'fa-IR' });

    await changeWindow(page, { left: 40, top: 50, width: 900, height: 700 });
    // The bounds reach the disk some time after the change. Going to the login page earlier could
    // resize the window before 900 has been written.
    await waitFor('the bounds to be saved', () => readSavedWidth(app) === 900);
    await app.visit('/login?next=x');
    await waitForBounds(page, '1120x640');
    await app.visit('/guid');
    await waitForBounds(page, '900x700+40+50');
    // The first run ends on the login page on purpose: if its 1120x640 were saved, the next start
    // would not come up with 900x700+40+50.
    await app.visit('/login');
    await waitForBounds(page, '1120x640');
  }
  await using app = await startWithEmptyPage(folder.path);
  await waitForBounds(app.page, '900x700+40+50');
  // The page sees the zoom in its pixel ratio, which is 1.25 on a screen with a scale of 1.
  await app.page.waitForFunction(() => devicePixelRatio === 1.25);
  assert.equal(await app.page.evaluate(() => globalThis.__initialLanguage), 'fa-IR');
  assert.equal(await callHost(app.page, 'system-settings:get-close-to-tray'), true);
});

test('a start that fails is explained in the language that was chosen last', async () => {
  using folder = createTemporaryFolder();
  {
    await using app = await startWithEmptyPage(folder.path);
    await app.backend.call('PATCH', '/api/settings', { language: 'fa-IR' });
    // The language is set in the backend, but a start whose backend fails cannot ask there. The
    // copy in the config must therefore be on disk before this application stops.
    await waitFor('the copy', () => readConfig(app, 'language') === 'fa-IR');
  }
  const env = { KESTUI_DEBUG_BACKEND_STARTUP_FAILURE: 'backend_startup_failed' };
  // Uses the data of the first start but not its empty page, so the language is looked for on the
  // page that the application itself shows.
  await using app = await startApplication({ userDataDir: join(folder.path, 'data'), env });
  await app.page.locator('html[lang="fa-IR"]').waitFor();
});

test("open developer tools show the host's log, and an error in it does not echo", async () => {
  await using app = await startApplication();
  const lines: string[] = [];
  // Listens from the beginning, so a line mirrored before the tools are open would be caught too
  // and spoil the final comparison.
  app.page.on('console', (line) => lines.push(line.text()));
  const log = (message: string) => callHost(app.page, 'app.write-renderer-log', { level: 'error', tag: 'T', message });
  const mirrored = () => lines.filter((line) => line.includes('Renderer:T'));

  await app.page.getByRole('textbox').first().waitFor();
  await log('Unseen');
  assert.equal(await callHost(app.page, 'open-dev-tools'), true);
  // The text looks like an error of the page. If the mirrored line were logged once more, a second
  // 'first' would turn up in the list.
  await log('TypeError: first');
  await waitFor('the first line', () => mirrored().length > 0);
  // Serves as an end mark: an echo of the first line has until the arrival of this one to show
  // itself.
  await log('Last');
  await waitFor('the last line', () => mirrored().some((line) => line.endsWith('Last')));
  // Compares the last word of each mirrored line, so 'TypeError: first' counts as 'first' and the
  // prefix does not matter. 'Unseen' must be absent, as it was written before the tools were
  // opened.
  assert.deepEqual(
    mirrored().map((line) => line.split(' ').at(-1)),
    ['first', 'Last'],
  );
});

/**
 * Reads the config from disk instead of asking the application, and so sees what a next start
 * would find.
 */
function readConfig({ userDataDir }: TestApplication, key: string): unknown {
  return JsonFileBuilder(join(userDataDir, 'config', STORAGE_PATH.config)).getSync(key);
}

/**
 * Gives false as long as no bounds are saved, so a poll that compares with 900 just goes on.
 */
function readSavedWidth(app: TestApplication): unknown {
  const bounds = readConfig(app, 'window.bounds');
  return isRecord(bounds) && bounds.width;
}

describe('the host', () => {
  const folder = createTemporaryFolder();
  let app: TestApplication;
  // Looks up app at the time of the call, which is why it can be defined before the hook has
  // assigned it.
  const call = (provider: string, data?: unknown) => callHost(app.page, provider, data);
  before(async () => {
    app = await startWithEmptyPage(folder.path);
  });
  // The folder goes only after the application has stopped, because its data lies in there.
  after(() => app.stop().then(folder.remove));

  test('fails a call that nobody answers or whose provider fails, at once', async () => {
    await assert.rejects(call('no-such-provider'), /No provider/);
    // Both folders lie inside the config folder, which the provider refuses. Its error has to
    // reach the page as a rejection with the message intact.
    const inside = join(app.userDataDir, 'config/inner');
    await assert.rejects(call('update-system-info', { cacheDir: inside, rezuDir: inside }), /subdirectory/);
  });

  test('writes the lines of backend and window to the log folder, but not the secret', async () => {
    await call('app.write-renderer-log', { level: 'warn', tag: 'Page', message: 'A line of the window' });
    const logs = join(app.userDataDir, 'logs');
    // Joins all log files, so it does not matter which one holds a line. The pattern wants the
    // backend's ready line before the line of the page.
    const log = readdirSync(logs).map((name) => readFileSync(join(logs, name), 'utf8'));
    assert.match(log.join(''), /\[kestcore\] KESTCORE_READY[\s\S]*warn .*A line of the window/);
    assert.ok(!log.join('').includes(String(app.readAddresses()?.backendSecret)));
  });

  test('refuses to rebuild a healthy database', async () => {
    // An unchanged process id shows that the refused recovery did not restart the backend either.
    const { backend } = app.getPids();
    const recovery = app.page.evaluate(() => globalThis.hostAPI?.recoverCorruptedDatabase?.());
    await assert.rejects(recovery, /backend_corrupted_database_recovery_not_available/);
    assert.equal(app.getPids().backend, backend);
  });

  test('answers folders, and refuses start on boot in a checkout', async () => {
    assert.equal(await call('app.get-path', { name: 'downloads' }), join(homedir(), 'Downloads'));
    // A name that is not known is answered with the home folder and is not taken as a path.
    assert.equal(await call('app.get-path', { name: '../etc' }), homedir());
    assert.partialDeepStrictEqual(await call('app.set-start-on-boot', { enabled: true }), {
      success: false,
      data: { supported: false, enabled: false },
    });
  });

  test('relays the theme and keeps it', async () => {
    // Recording must begin before the theme is set, or the relayed event would be missed. The null
    // below also needs a shared application in which no theme has been set yet.
    const changes = await recordHostEvents(app.page, 'theme:changed');
    assert.equal(await call('theme:request-current'), null);
    await call('theme:set-active', { id: 'dark' });
    assert.deepEqual(await waitFor('the relay', () => changes[0]), { id: 'dark' });
    assert.deepEqual(await call('theme:request-current'), { id: 'dark' });
  });

  test('maximises and restores the window, and says so', async () => {
    const changes = await recordHostEvents(app.page, 'window-controls:maximized-changed');
    await call('window-controls:maximize');
    // Asked once, without polling: the window has to be maximised by the time the call before has
    // resolved. The events may come later and are awaited below.
    assert.equal(await call('window-controls:is-maximized'), true);
    await call('window-controls:unmaximize');
    await waitFor('both changes', () => changes.length === 2);
    assert.deepEqual(changes, [{ is_maximized: true }, { is_maximized: false }]);
  });

  test('shows no notification once they are switched off in the backend', async () => {
    // Set in the backend directly and not through the host, which must respect it all the same.
    // The refusal shows in the output of the process.
    await app.backend.call('PUT', '/api/settings/client', { notificationEnabled: false });
    await call('notification.show', { title: 'Done', body: '', conversation_id: 'c1' });
    await waitFor('the refusal', () => app.getOutput().includes('notifications are disabled'));
  });

  test('takes a picture of the window', async () => {
    const picture = await app.page.evaluate(() => globalThis.hostAPI?.captureFeedbackScreenshot?.());
    assert.match(String(picture?.filename), /^screenshot-[\dTZ-]+\.png$/);
    // A PNG file has the letters PNG in bytes 1 to 3, after one byte that is not text. A missing
    // picture gives an empty string and fails here.
    assert.equal(Buffer.from(picture?.data ?? []).toString('latin1', 1, 4), 'PNG');
  });

  test('loads the page again when its process dies', async () => {
    const session = await app.page.context().newCDPSession(app.page);
    // A dead page cannot answer.
    session.send('Page.crash').catch(() => {});
    // The pattern wants a finished load after the loss of the process, so the load at the start
    // does not count.
    await waitFor('the reload', () => /render-process-gone[\s\S]*did-finish-load/.test(app.getOutput()));
  });
});

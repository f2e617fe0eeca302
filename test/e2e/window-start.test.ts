import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, before, describe, test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { Locator, Page } from 'playwright-core';
import { DATABASE_FILE } from '../../src/kestcore/base/database/open.ts';
import { startApplication, type TestApplication } from '../support/application.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const styleOf = (element: Locator, name: string) =>
  element.evaluate((node, property) => getComputedStyle(node).getPropertyValue(property), name);

/** Waits, because the kit's controls fade to a new colour. */
const expectStyle = (element: Locator, name: string, expected: string) =>
  waitFor(`${name} to be ${expected}`, async () => (await styleOf(element, name)) === expected);

async function waitForApplication(page: Page): Promise<void> {
  await page.waitForFunction(() => globalThis.__backendStartupFailure === null);
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('heading', { name: 'Starting up' }).waitFor({ state: 'detached' });
  await page.locator('#root > *').first().waitFor();
}

/** An environment in which the backend does not begin until the file `release` is in the folder. */
function holdBackend(folder: string): NodeJS.ProcessEnv {
  const script = join(folder, 'hold.mjs');
  writeFileSync(
    script,
    `import { existsSync } from 'node:fs';
     import { setTimeout } from 'node:timers/promises';
     while (process.argv.includes('--parent-pid') && !existsSync(new URL('release', import.meta.url))) await setTimeout(20);`,
  );
  return { KESTUI_E2E_SLOW_BACKEND: '1', NODE_OPTIONS: `--import=${pathToFileURL(script)}` };
}

describe("the window's start", { concurrency: 2 }, () => {
  test("a slow backend shows the starting view, then the application in the user's look, without a reload", async () => {
    using folder = createTemporaryFolder();
    {
      await using earlier = await startApplication({ userDataDir: folder.path });
      await waitForApplication(earlier.page);
      await earlier.backend.call('PUT', '/api/settings/client', { 'theme.activeId': 'dark', 'ui.fontSize.app': 18 });
    }
    await using app = await startApplication({ userDataDir: folder.path, env: holdBackend(folder.path) });
    const { page } = app;
    await page.getByRole('heading', { name: 'Starting up' }).waitFor();
    const loadedAt = await page.evaluate(() => performance.timeOrigin);

    writeFileSync(join(folder.path, 'release'), '');
    await waitForApplication(page);
    await page.locator('html[data-theme="dark"]').waitFor();
    assert.equal(await styleOf(page.locator('body'), 'font-size'), '18px');
    assert.equal(await page.evaluate(() => performance.timeOrigin), loadedAt);
  });

  test('a damaged database is explained, and rebuilt only after the person confirms', async () => {
    using folder = createTemporaryFolder();
    const dataDir = join(folder.path, 'kestui');
    mkdirSync(dataDir);
    writeFileSync(join(dataDir, DATABASE_FILE), 'not a database '.repeat(500));
    const hasBackup = () => readdirSync(dataDir).some((name) => name.endsWith('.bak'));
    await using app = await startApplication({ userDataDir: folder.path });
    const { page } = app;
    const click = (name: string) => page.getByRole('button', { name }).click();

    await page.getByRole('dialog', { name: 'Local data is corrupted' }).waitFor();
    await page.keyboard.press('Escape');
    await page.mouse.click(5, 5);
    await click('Back up old DB and rebuild new DB');
    await click('Cancel');
    await page.getByRole('dialog', { name: 'Rebuild the database?' }).waitFor({ state: 'detached' });
    assert.ok(!hasBackup());

    await click('Back up old DB and rebuild new DB');
    await click('Confirm rebuild');
    await waitForApplication(page);
    assert.ok(hasBackup());
  });

  describe('in a running application', { concurrency: 1 }, () => {
    let app: TestApplication;
    const storeSettings = (settings: object) => app.backend.call('PUT', '/api/settings/client', settings);

    before(async () => {
      app = await startApplication();
      await waitForApplication(app.page);
    });
    after(() => app.stop());

    test('a language that is chosen elsewhere shows at once, Persian from right to left', async () => {
      // Said again until it shows: the window's socket may not be open yet.
      await waitFor('Persian', async () => {
        await app.backend.call('PATCH', '/api/settings', { language: 'fa-IR' });
        return app.page.locator('html[dir="rtl"][lang="fa-IR"]').isVisible();
      });
      await app.page
        .getByText(/[پچژگ]/)
        .first()
        .waitFor();
      await app.backend.call('PATCH', '/api/settings', { language: 'en-US' });
      await app.page.locator('html[dir="ltr"][lang="en-US"]').waitFor();
    });

    test('a dark theme is painted before the script runs, and stays when the settings cannot be loaded', async () => {
      const { page } = app;
      await storeSettings({ 'theme.activeId': 'dark' });
      await page.reload();
      await page.locator('html[data-theme="dark"]').waitFor();

      for (const blocked of ['**/assets/*.js', '**/api/settings/client']) {
        await page.route(blocked, (route) => route.abort());
        await page.reload();
        if (blocked.endsWith('.js')) assert.equal(await page.locator('#root > *').count(), 0);
        else await waitForApplication(page);
        assert.equal(await page.locator('body').getAttribute('data-kit-theme'), 'dark');
        assert.equal(await styleOf(page.locator('html'), 'background-color'), 'rgb(19, 19, 20)');
        await page.unroute(blocked);
      }
    });

    test("a user's theme reaches the kit's dialogs and buttons, and its animations run", async () => {
      const { page } = app;
      const css = `:root { --bg-base: #123; --dialog-fill-0: rebeccapurple }
        button { border-radius: 0; animation: held 100s }
        @keyframes held { from, to { letter-spacing: 2px } }`;
      const theme = { id: 'own', appearance: 'light', tokens: { '--danger': '#ff8800' }, css };
      await storeSettings({ 'theme.activeId': theme.id, 'theme.userThemes': [theme] });
      // This failure screen has a dialog and a button of the kit, whatever the pages come to look like.
      await page.addInitScript(() => {
        const getState = () => ({ reason: 'backend_recoverable_database_corruption' }) as const;
        globalThis.__backendStartupBridge = { getState, subscribe: () => () => {} };
      });
      await page.reload();

      const button = page.getByRole('dialog').getByRole('button');
      await expectStyle(page.locator('.ant-modal-container'), 'background-color', 'rgb(102, 51, 153)');
      await expectStyle(button, 'background-color', 'rgb(17, 34, 51)');
      await expectStyle(button, 'color', 'rgb(255, 136, 0)');
      await expectStyle(button, 'border-radius', '0px');
      await expectStyle(button, 'letter-spacing', '2px');
    });
  });
});

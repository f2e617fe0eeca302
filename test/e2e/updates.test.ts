import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'playwright-core';
import { getInstallerLastFailureMarkerPath } from '../../src/main/services/updates/installer-marker.ts';
import { startApplication } from '../support/application.ts';
import { driveChatPage } from '../support/chat-page.ts';
import { NEEDS_DISPLAY } from '../support/display.ts';
import { recordHostEvents } from '../support/host-calls.ts';
import { registerScriptedAgent } from '../support/scripted-conversation.ts';
import { createTemporaryFolder, writeFiles } from '../support/temporary-folder.ts';
import {
  answerWith,
  describeRelease,
  INSTALLER,
  INSTALLER_NAME,
  MANIFEST_NAME,
  stall,
  startUpdateFeed,
} from '../support/update-feed.ts';
import { callBackend, startUpdatingApplication } from '../support/updating-application.ts';
import { waitFor } from '../support/wait-for.ts';

const MARKER = {
  schemaVersion: 1,
  kind: 'app-cannot-be-closed',
  phase: 'customCheckAppRunning',
  silent: true,
  updated: true,
  retryCount: 3,
  instDir: 'C:\\Orvel',
  logPath: 'C:\\Orvel\\installer.log',
  at: '2025-01-01',
};

function driveCard(page: Page) {
  const card = page.getByRole('region', { name: /Update Ready|Last update did not finish/ });
  return {
    card,
    see: (text: string) => card.getByText(text).waitFor(),
    click: (name: string) => card.getByRole('button', { name, exact: true }).click(),
  };
}

test('without the automatic path, the card leads from a failed installation to an installer in Downloads', async () => {
  using home = createTemporaryFolder();
  using feed = await startUpdateFeed();
  writeFiles(home.path, { [getInstallerLastFailureMarkerPath('.config')]: `\uFEFF${JSON.stringify(MARKER)}` });
  // A desktop that shows folders, but has no program for installers.
  const shown = join(home.path, 'shown');
  for (const opener of ['xdg-open', 'gio']) {
    const script = `#!/bin/sh\nfor target; do :; done\n[ -d "$target" ] && echo "$target" > '${shown}'\n`;
    writeFileSync(join(home.path, opener), script, { mode: 0o755 });
  }
  const PATH = home.path + delimiter + process.env.PATH;
  await using app = await startApplication({ env: { ...feed.env, HOME: home.path, XDG_CONFIG_HOME: '', PATH } });
  const { page } = app;
  const { card, see, click } = driveCard(page);

  await see(MARKER.logPath);
  assert.equal(existsSync(join(home.path, getInstallerLastFailureMarkerPath('.config'))), false);
  assert.deepEqual(feed.listRequests(), []);
  feed.script(MANIFEST_NAME, answerWith(404), answerWith(200, {}, describeRelease('0.0.1')));
  await click('Retry update');
  await see('Update metadata request failed (404)');
  await click('Retry');
  await see("You're up to date");
  await click('Later');

  const { assistant } = await registerScriptedAgent(app.backend);
  await driveChatPage(app).open(assistant.id);
  await page.evaluate(() => dispatchEvent(new CustomEvent('tray:check-update')));
  await see('0.1.0 → 2.3.0');
  await waitFor('the card to be above the composer', async () => {
    const [above, below] = await Promise.all([card.boundingBox(), driveChatPage(app).composer.boundingBox()]);
    return above && below && above.y + above.height < below.y;
  });
  await click('Release Log');
  await page.getByRole('dialog').locator('strong', { hasText: 'faster' }).waitFor();
  await page.getByRole('dialog').getByRole('button', { name: 'Close' }).click();

  feed.script(INSTALLER_NAME, stall);
  await click('Download Now');
  await waitFor('the download to begin', () => feed.listRequests(INSTALLER_NAME).length === 1);
  await click('Minimize');
  await page.getByRole('button', { name: 'Restore update progress' }).click();
  await click('Cancel');
  await click('Download Now');
  await see('Download complete');
  assert.deepEqual(readFileSync(join(home.path, 'Downloads', INSTALLER_NAME)), INSTALLER);
  await click('Restart Now');
  await waitFor('the folder to be shown', () => existsSync(shown) && readFileSync(shown, 'utf8'));
  assert.equal(readFileSync(shown, 'utf8'), `${join(home.path, 'Downloads')}\n`);
  await see('Download complete');
});

test('a hand-over that fails says so, and brings the backend back on its port', NEEDS_DISPLAY, async () => {
  using home = createTemporaryFolder();
  using feed = await startUpdateFeed();
  // A checkout downloads, but has nothing that an installer could replace.
  const forced = { ORVEL_REZU_FORCE_DEV_AUTO_UPDATE: '1', ORVEL_REZU_DEBUG_AUTO_UPDATE_CURRENT_VERSION: '2.2.0' };
  await using app = await startUpdatingApplication(home.path, { env: { ...feed.env, ...forced } });
  const page = await app.nextWindow();
  const { see, click } = driveCard(page);
  await see('2.2.0 → 2.3.0');

  const statuses = await recordHostEvents(page, 'auto-update.status');
  feed.script(INSTALLER_NAME, stall);
  await click('Download Now');
  await waitFor('the download to begin', () => feed.listRequests(INSTALLER_NAME).length === 1);
  await click('Cancel');
  await click('Download Now');
  await see('Download complete');

  const [, port] = /ready \(port=(\d+)\)/.exec(app.getOutput()) ?? [];
  await click('Restart Now');
  const error = 'Preparing installation failed. Please try again later.';
  await see(error);
  await waitFor('the status', () => JSON.stringify(statuses.at(-1)) === JSON.stringify({ status: 'error', error }));
  assert.match(app.findBackend()?.command ?? '', new RegExp(`--port ${port} `));
  assert.match(await callBackend(page, '/api/conversations'), /"items":\[\]/);
});

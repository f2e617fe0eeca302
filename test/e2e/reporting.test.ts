/*
 * Drives the running application through its window and checks what becomes of trouble. A problem
 * the user describes goes into a chat prompt together with its pictures, while failures the
 * program notices itself must reach a collector as events. The two middle tests compare those
 * events with what the window shows, and the last one kills GPU processes and starts again on the
 * same data folder. Applications, collectors and folders are bound with using, so they are
 * released in reverse order even when an assertion throws.
 */
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import type { Locator } from 'playwright-core';
import type { McpServer } from '../../src/common/records/mcp.ts';
import { DATABASE_FILE } from '../../src/kestcore/base/database/open.ts';
import { startApplication } from '../support/application.ts';
import { startCollector } from '../support/collector.ts';
import { MCP_SERVER_PATH } from '../support/mcp-server.ts';
import { listProcesses } from '../support/processes.ts';
import { startSeededApplication } from '../support/seeded-application.ts';
import { createTemporaryFolder } from '../support/temporary-folder.ts';
import { waitFor } from '../support/wait-for.ts';

const PICTURE = join(import.meta.dirname, '../support/documents/chart.png');

test('"Report Issue" leads to the butler, with the screenshots', async () => {
  const rows = [{ type: 'tips', position: 'center', content: { type: 'error', content: 'It broke' } } as const];
  await using app = await startSeededApplication([{ id: 'broken', rows }]);
  const { page } = app;
  const dialog = page.getByRole('dialog', { name: 'Diagnose an issue' });
  const solve = dialog.getByRole('button', { name: 'Solve via chat' });
  const reportIssue = (place: Locator) => place.getByRole('button', { name: 'Report Issue' }).click();

  // Needs the dialog open and leaves it closed with the butler selected, so the calls can follow
  // one another. The picture is looked for in the dialog and again in the main area, which shows
  // that it travelled with the text.
  async function expectHandOver(module: string, picture: RegExp): Promise<void> {
    await dialog.getByRole('img', { name: picture }).waitFor();
    // Blanks alone must not count as a description, even with a picture attached.
    await dialog.getByLabel('Description').fill('  ');
    assert.equal(await solve.isDisabled(), true);
    // Outer blanks must go and the angle brackets must survive: " It <broke> " has to arrive as
    // "It <broke>".
    await dialog.getByLabel('Description').fill(' It <broke> ');
    await solve.click();
    await dialog.waitFor({ state: 'detached' });
    const prompt = `[Module] ${module}\n[Description] It <broke>\n`;
    await waitFor('the prompt', async () =>
      (await page.locator('main textarea').first().inputValue()).includes(prompt),
    );
    await page.getByRole('main').getByRole('img', { name: picture }).waitFor();
    await page.getByRole('button', { name: 'Butler', pressed: true }).waitFor();
  }

  await app.visit('/settings/model');
  await page.getByRole('heading', { name: /Model/ }).first().waitFor();
  await reportIssue(page.getByRole('banner').first());
  await expectHandOver('Models & Authentication', /screenshot-.*\.png/);

  await app.visit('/conversation/broken');
  await page.getByRole('button', { name: 'Diagnose an issue' }).click();
  await expectHandOver('Conversation & Sessions', /screenshot-.*\.png/);

  await reportIssue(page.getByRole('main'));
  // The text of the previous report must not linger when the dialog opens again.
  assert.equal(await dialog.getByLabel('Description').inputValue(), '');
  await dialog.locator('input[type=file]').setInputFiles(PICTURE);
  // Clipboard objects exist only in the page, and evaluate serialises its argument, so the picture
  // crosses over as an array of numbers. The pasted file has an empty name, yet the hand-over
  // below expects one beginning with "pasted-screenshot-", which the application therefore has to
  // supply.
  await dialog.evaluate(
    (element, bytes) => {
      const clipboardData = new DataTransfer();
      clipboardData.items.add(new File([new Uint8Array(bytes)], '', { type: 'image/png' }));
      element.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
    },
    [...readFileSync(PICTURE)],
  );
  // The chosen file and the pasted one make the two.
  await dialog.getByText('(2 uploaded)').waitFor();
  await expectHandOver('Other', /pasted-screenshot-/);
});

test('a failed start is classified and reported once, and only with a collector', async () => {
  using folder = createTemporaryFolder();
  using collector = await startCollector();
  mkdirSync(join(folder.path, 'kestui'));
  // Fifteen characters repeated 500 times give a file of 7,500 bytes that exists but holds plain
  // text. It must be in place before the application starts.
  writeFileSync(join(folder.path, 'kestui', DATABASE_FILE), 'not a database '.repeat(500));
  // Both runs meet the same damaged file and share one collector. The run without the collector's
  // settings goes first and must leave it empty, so the single event counted later belongs to the
  // second run.
  for (const [env, count] of [
    [{}, 0],
    [collector.env, 1],
  ] as const) {
    const app = await startApplication({ userDataDir: folder.path, env });
    try {
      await app.page.getByRole('dialog', { name: 'Local data is corrupted' }).waitFor();
      assert.equal(await app.page.evaluate(() => Boolean(globalThis.hostAPI?.reportError)), count > 0);
      // With a count of 0 this holds at once, so the equality check after the stop is what proves
      // silence. In the second run that same check catches a duplicate sent late.
      await waitFor('the report', () => collector.events.length >= count);
    } finally {
      await app.stop();
    }
    assert.equal(collector.events.length, count);
  }
  const { tags, user, contexts } = collector.events[0] ?? {};
  assert.equal(tags?.['kestui.backend_startup.reason'], 'backend_recoverable_database_corruption');
  // The id is tested for presence first, because two missing values would also be equal.
  assert.ok(user?.id && user.id === tags?.device_id && contexts?.kestcore_install_diagnostics);
});

test('a shipped component that is gone blocks the window until it is back, and is reported', async () => {
  using folder = createTemporaryFolder();
  using collector = await startCollector();
  const [node, script] = [join(folder.path, 'node'), join(folder.path, 'move-node.mjs')];
  // Node loads this module ahead of the main script in processes that inherit NODE_OPTIONS. It
  // acts on those started with --parent-pid, whose process.execPath then names a file that does
  // not exist until the symlink below is made.
  writeFileSync(script, `if (process.argv.includes('--parent-pid')) process.execPath = ${JSON.stringify(node)};`);
  await using app = await startApplication({
    env: { ...collector.env, NODE_OPTIONS: `--import=${pathToFileURL(script)}` },
  });
  const { page } = app;
  // PATH names a folder that was not created, so "node" cannot be found through it and the check
  // depends on the runtime the application provides.
  const transport = {
    type: 'stdio',
    command: 'node',
    args: [MCP_SERVER_PATH],
    env: { PATH: join(folder.path, 'none') },
  };
  await app.backend.call('POST', '/api/mcp/servers', { name: 'words', transport });
  await app.visit('/settings/tools');
  const row = page.getByRole('listitem', { name: 'words' });
  const check = () =>
    row
      .getByRole('button', { name: /Check|Test/ })
      .last()
      .click();
  const dialog = page.getByRole('dialog').filter({ hasText: 'the managed Node runtime cannot start' });

  await check();
  await dialog.waitFor();
  await page.keyboard.press('Escape');
  assert.equal(await dialog.getByRole('button').count(), 0);
  // The beforeunload event comes without the page leaving, and errors after it must still be
  // reported. The timer lets the parse error surface as an uncaught one in the window instead of
  // rejecting this evaluate call.
  await page.evaluate(() => {
    dispatchEvent(new Event('beforeunload'));
    setTimeout(() => JSON.parse('Dear Ann, how are you?'));
  });
  await waitFor('both reports', () => collector.events.length === 2);
  const report = collector.events.find(({ message }) => message === 'runtime-installation-integrity-failure');
  assert.equal(report?.tags?.['kestui.installation_integrity'], 'bundled_resource_missing');
  // The engine's JSON.parse message quotes the start of its input, so a user's text could travel
  // inside the error.
  assert.doesNotMatch(JSON.stringify(collector.events), /Dear/);

  // The missing file appears while the application runs, and the dialog has to go without a
  // restart.
  symlinkSync(process.execPath, node);
  await dialog.waitFor({ state: 'detached' });
  await row.getByRole('button', { name: 'Diagnose an issue' }).waitFor();
  await check();
  await waitFor('the server to run', async () => {
    const servers = await app.backend.call<McpServer[]>('GET', '/api/mcp/servers');
    return servers.some(({ name, last_test_status }) => name === 'words' && last_test_status === 'connected');
  });
});

test('three crashes of the GPU process switch acceleration off, and the window says so', async () => {
  using folder = createTemporaryFolder();
  // The trailing slash keeps a folder ending in "a1" from matching one ending in "a10", so
  // processes of other runs are not killed.
  const listOwn = () => listProcesses().filter(({ command }) => command.includes(`${folder.path}/`));
  // The block ends the first application before the second one opens the same folder.
  {
    await using app = await startApplication({ userDataDir: folder.path });
    const ended = new Set<number>();
    while (ended.size < 3) {
      // A killed process may still be listed for a moment, so pids already dealt with are skipped.
      const find = () =>
        listOwn().find(({ pid, command }) => command.includes('--type=gpu-process') && !ended.has(pid));
      const { pid } = await waitFor('a GPU process', find);
      ended.add(pid);
      process.kill(pid, 'SIGKILL');
      // After the first kill the set holds one pid and the output must contain "[GPU] crashed 1".
      // Waiting here lets one crash be counted before the next is caused.
      await waitFor('the crash to be counted', () => app.getOutput().includes(`[GPU] crashed ${ended.size}`));
    }
  }
  await using app = await startApplication({ userDataDir: folder.path });
  await app.page.getByText('Hardware acceleration disabled').waitFor();
  // Splitting into words demands the exact flag; a plain substring test would also accept
  // --disable-gpu-compositing.
  assert.ok(listOwn().some(({ command }) => command.split(' ').includes('--disable-gpu')));
  await app.visit('/settings/system');
  await app.page.getByText('Disabled automatically after repeated GPU crashes.').waitFor();
  assert.equal(await app.page.getByRole('switch', { name: 'Hardware Acceleration' }).isChecked(), false);
});

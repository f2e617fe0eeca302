import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { getDesktopOptions, startTestDesktop } from '../../test/support/desktop.ts';
import { listProcesses } from '../../test/support/processes.ts';
import { startTestSite } from '../../test/support/site.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';
import { startDesktop } from './desktop.ts';

test('the browser opens no port, and ends with a killed application even while a close is guarded', async () => {
  await using running = await startTestSite();
  const options = getDesktopOptions(running.folder, running.site);
  const script = join(running.folder, 'application.mjs');
  writeFileSync(
    script,
    `import { startDesktop } from '${import.meta.resolve('./desktop.ts')}';
    const desktop = await startDesktop(${JSON.stringify(options)});
    const window = await desktop.createWindow({ title: 'Test', bounds: { width: 800, height: 600 } });
    await window.load('/');
    await window.setCloseGuard(true);
    console.log('open');`,
  );
  const application = spawn(process.execPath, [script], { stdio: ['ignore', 'pipe', 'inherit'] });
  await once(application.stdout, 'data');
  const listBrowser = () => listProcesses().filter(({ command }) => command.includes(options.profileFolder));
  const commands = listBrowser().map(({ command }) => command);
  application.kill('SIGKILL');

  assert.match(commands.join('\n'), /--remote-debugging-pipe/);
  assert.doesNotMatch(commands.join('\n'), /--remote-debugging-port/);
  await waitFor('the browser to end', () => listBrowser().length === 0);
});

test('what a page stores outlives a restart on another port', async () => {
  using profile = createTemporaryFolder();
  for (const expected of [null, 'kept']) {
    await using running = await startTestDesktop({ profileFolder: profile.path });
    const { evaluate } = await running.openWindow();
    assert.equal(await evaluate(`localStorage.getItem('note')`), expected);
    await evaluate(`localStorage.note = 'kept'`);
  }
});

test('a new profile starts at the default zoom', async () => {
  await using running = await startTestDesktop({ defaultZoom: 0.8 });
  assert.equal(await (await running.openWindow()).evaluate('innerWidth'), 1250);
});

test('a browser that dies is lost, which is not the closing of all windows', async () => {
  await using running = await startTestDesktop();
  const { window } = await running.openWindow();
  const events: string[] = [];
  window.on('closed', () => events.push('closed'));
  for (const name of ['lost', 'all-windows-closed'] as const) running.desktop.on(name, () => events.push(name));
  process.kill(running.desktop.processId, 'SIGKILL');
  await waitFor('the loss', () => events.includes('lost'));
  await assert.rejects(running.openWindow());
  assert.deepEqual(events, ['closed', 'lost']);
});

test('a browser that cannot start is reported with what it said', async () => {
  await using running = await startTestSite();
  const browserPath = join(running.folder, 'broken');
  writeFileSync(browserPath, '#!/bin/sh\necho "libnss3 is missing" >&2\nexit 127', { mode: 0o755 });
  const options = { ...getDesktopOptions(running.folder, running.site), browserPath };
  await assert.rejects(startDesktop(options), /libnss3 is missing/);
});

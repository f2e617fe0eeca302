import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync, writeFileSync } from 'node:fs';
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

test('what a page stores outlives a restart on another port, below any name and with any locale', async (t) => {
  const { LC_ALL = '' } = process.env;
  t.after(() => {
    process.env.LC_ALL = LC_ALL;
  });
  process.env.LC_ALL = 'xx_YY.UTF-8';
  using profile = createTemporaryFolder();
  for (const expected of [null, 'kept']) {
    await using running = await startTestDesktop({ profileFolder: join(profile.path, 'Jürgen') });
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
  const broken = writeBrowser(running.folder, 'echo "libnss3 is missing" >&2; exit 127');
  const options = { ...getDesktopOptions(running.folder, running.site), browserPaths: [broken] };
  await assert.rejects(startDesktop(options), /libnss3 is missing/);
});

test('one that may not write into the profile makes way for the next', async () => {
  await using running = await startTestSite();
  const options = getDesktopOptions(running.folder, running.site);
  const confined = writeBrowser(running.folder, 'exit 21');
  const desktop = await startDesktop({ ...options, browserPaths: [confined, ...options.browserPaths] });
  await desktop.stop();
});

test('the lock of a killed browser holds up no start, also when the machine has another name by now', async () => {
  using profile = createTemporaryFolder();
  symlinkSync('former-name-4711', join(profile.path, 'SingletonLock'));
  await using running = await startTestDesktop({ profileFolder: profile.path });
  await using _window = await running.openWindow();
});

function writeBrowser(folder: string, script: string): string {
  const path = join(folder, 'stand-in');
  writeFileSync(path, `#!/bin/sh\n${script}`, { mode: 0o755 });
  return path;
}

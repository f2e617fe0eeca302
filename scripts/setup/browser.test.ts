import assert from 'node:assert/strict';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { installation } from '../../src/main/base/platform/installation.ts';
import { findBrowsers } from '../../src/runtime/find-browser.ts';
import { startServer } from '../../test/support/site.ts';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';

test("a Mac that can fetch no browser of ours starts with the person's own, also where the network never answers", async (t) => {
  using folder = createTemporaryFolder();
  const own = join(folder.path, 'Applications/Chromium.app/Contents/MacOS/Chromium');
  mkdirSync(dirname(own), { recursive: true });
  writeFileSync(own, '', { mode: 0o755 });
  using proxy = await startServer();
  const asked = once(proxy.server, 'connect');
  const address = `http://127.0.0.1:${proxy.port}`;
  Object.assign(process.env, { PATH: '', HOME: folder.path, ORVEL_BROWSER: '', https_proxy: address });
  t.mock.property(installation, 'browserDownloadFolder', join(folder.path, 'downloads'));
  t.mock.property(process, 'platform', 'darwin');
  const { ensureBrowser } = await import('./browser.ts');

  t.mock.timers.enable({ apis: ['setTimeout'] });
  const browser = ensureBrowser();
  const [, socket] = await asked;
  socket.write('HTTP/1.1 200 OK\r\n\r\n');
  t.mock.timers.tick(10_000);
  assert.ok(findBrowsers().includes(await browser));
  socket.destroy();
});

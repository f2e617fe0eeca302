/*
 * Runs `ensureBrowser` in a process that claims to be a Mac, with empty files in a temporary
 * folder standing in for browsers. Both tests set the environment and the mocked properties first
 * and import `browser.ts` only then, because that module fixes its download folder as it loads.
 * The first lets a proxy fall silent and expects a fallback; the second replaces the download
 * library with a stub and follows a renewal, then a replacement.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { existsSync, mkdirSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { registerHooks } from 'node:module';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { pathToFileURL } from 'node:url';
import { installation } from '../../src/main/base/platform/installation.ts';
import { findBrowsers } from '../../src/runtime/find-browser.ts';
import { startServer } from '../../test/support/site.ts';
import { createTemporaryFolder, writeFiles } from '../../test/support/temporary-folder.ts';
import { waitFor } from '../../test/support/wait-for.ts';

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
  // `download` sets its timer before it fetches, so once CONNECT arrives the tick below can't come
  // too early.
  const [, socket] = await asked;
  // The tunnel opens and nothing follows, so it takes the limit of 10 000 ms to end the wait.
  socket.write('HTTP/1.1 200 OK\r\n\r\n');
  t.mock.timers.tick(10_000);
  assert.ok(findBrowsers().includes(await browser));
  socket.destroy();
});

test('a browser of ours that has grown old is used once more while its successor comes, and comes again when it was thrown away', async (t) => {
  using folder = createTemporaryFolder();
  const downloads = join(folder.path, 'downloads');
  const programOf = (version: number) => join(downloads, `chrome/linux-${version}/chrome-linux64/chrome`);
  const [older, used, newest] = [programOf(99), programOf(100), programOf(101)];
  writeFiles(folder.path, {
    'registry.mjs': `
      import { mkdirSync, writeFileSync } from 'node:fs';
      export const Browser = { CHROME: 'chrome' };
      export const detectBrowserPlatform = () => 'linux';
      export const resolveBuildId = async () => '101';
      export const install = async ({ cacheDir }) => {
        const folder = cacheDir + '/chrome/linux-101/chrome-linux64';
        mkdirSync(folder, { recursive: true });
        for (const name of ['chrome', 'chrome.started']) writeFileSync(folder + '/' + name, '', { mode: 0o755 });
      };`,
  });
  // The stamps spare these empty files a trial launch, which they would fail. The stub writes one
  // for version 101 too.
  for (const program of [older, used]) {
    mkdirSync(dirname(program), { recursive: true });
    for (const file of [program, `${program}.started`]) writeFileSync(file, '', { mode: 0o755 });
  }
  // This comes after the folders are made, since a new entry would set the time to now. 1970 is
  // well past the 28 days.
  utimesSync(join(downloads, 'chrome'), 0, 0);
  const hooks = registerHooks({
    resolve: (name, context, next) =>
      name === '@puppeteer/browsers'
        ? { url: pathToFileURL(join(folder.path, 'registry.mjs')).href, shortCircuit: true }
        : next(name, context),
  });
  t.after(() => hooks.deregister());
  Object.assign(process.env, { PATH: '', HOME: folder.path, ORVEL_BROWSER: '' });
  t.mock.property(process, 'platform', 'darwin');
  t.mock.property(installation, 'browserDownloadFolder', downloads);
  // The query makes a new instance of the module; the one from the first test would keep that
  // test's download folder.
  const { ensureBrowser } = await import(`./browser.ts?${downloads}`);

  assert.equal(await ensureBrowser(), used);
  await waitFor('the new one', () => existsSync(newest));
  // Renaming and clearing away happen in one synchronous stretch, so once 101 is seen, 99 is gone.
  // 100 stays as the one in use.
  assert.deepEqual([existsSync(older), existsSync(used)], [false, true]);

  const own = join(folder.path, 'Applications/Chromium.app/Contents/MacOS/Chromium');
  mkdirSync(dirname(own), { recursive: true });
  writeFileSync(own, '', { mode: 0o755 });
  // A Mac lists ours among the person's applications.
  for (const thrownAway of [used, newest]) rmSync(thrownAway);
  // The folder of 101 and its stamp are still there, but with no download in use `fetchChrome`
  // replaces the folder instead of skipping it.
  assert.equal(await ensureBrowser(), newest);
});

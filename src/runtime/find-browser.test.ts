import assert from 'node:assert/strict';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { findBrowsers } from './find-browser.ts';

test('the setting wins, then come the browsers of the machine and the newest download, and snaps last', (t) => {
  using folder = createTemporaryFolder();
  function install(path: string, mode = 0o755, script = ''): string {
    const file = join(folder.path, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, script, { mode });
    return file;
  }
  process.env.PATH = join(folder.path, 'bin');
  if (findBrowsers().length > 0) return t.skip('this machine has a browser outside PATH');

  const downloadFolder = join(folder.path, 'cache');
  install('bin/google-chrome', 0o644);
  assert.deepEqual(findBrowsers({ downloadFolder }), []);
  const older = install('cache/chrome/linux-99.0.1/chrome-linux64/chrome');
  const newest = install('cache/chrome/linux-140.0.1/chrome-linux64/chrome');
  install('bin/chromium', 0o755, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  const installed = install('bin/microsoft-edge');
  symlinkSync(installed, join(folder.path, 'bin/chromium-browser'));
  const found = [join(folder.path, 'bin/chromium-browser'), newest, older, '/snap/bin/chromium'];
  assert.deepEqual(findBrowsers({ downloadFolder }), found);

  const own = install('bin/my-browser');
  for (const preferred of [own, 'my-browser']) assert.deepEqual(findBrowsers({ preferred }), [own]);
  assert.deepEqual(findBrowsers({ preferred: 'mistyped', downloadFolder }), []);
});

test("on macOS the downloaded browser comes first, because the Dock would take the person's own for ours", (t) => {
  using folder = createTemporaryFolder();
  t.mock.property(process, 'platform', 'darwin');
  Object.assign(process.env, { PATH: '', HOME: folder.path });
  const [own = '', downloaded = ''] = ['Applications/Chromium', 'cache/chrome/mac_arm-140.0.1/chrome-mac/Chrome'].map(
    (path) => join(folder.path, `${path}.app/Contents/MacOS/Chromium`),
  );
  for (const file of [own, downloaded]) {
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '', { mode: 0o755 });
  }
  assert.deepEqual(findBrowsers({ downloadFolder: join(folder.path, 'cache') }).slice(0, 1), [downloaded]);
  assert.ok(findBrowsers().includes(own));
});

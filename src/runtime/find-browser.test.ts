import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../test/support/temporary-folder.ts';
import { findBrowser } from './find-browser.ts';

test('the setting wins, then the machine, then the newest download', (t) => {
  using folder = createTemporaryFolder();
  function install(path: string, mode = 0o755): string {
    const file = join(folder.path, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, '', { mode });
    return file;
  }
  process.env.PATH = join(folder.path, 'bin');
  if (findBrowser()) return t.skip('this machine has a browser outside PATH');

  const downloadFolder = join(folder.path, 'cache');
  install('bin/google-chrome', 0o644);
  assert.equal(findBrowser({ downloadFolder }), undefined);
  install('cache/chrome/linux-99.0.1/chrome-linux64/chrome');
  const newest = install('cache/chrome/linux-140.0.1/chrome-linux64/chrome');
  assert.equal(findBrowser({ downloadFolder }), newest);
  const installed = install('bin/chromium');
  assert.equal(findBrowser({ downloadFolder }), installed);

  const own = install('bin/my-browser');
  for (const preferred of [own, 'my-browser']) assert.equal(findBrowser({ preferred }), own);
  assert.equal(findBrowser({ preferred: 'mistyped', downloadFolder }), undefined);
});

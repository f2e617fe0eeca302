import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../test/support/temporary-folder.ts';
import { completeSearchPath } from './search-path.ts';
import { runQuitCleanup } from './shutdown.ts';

test("PATH gains the login shell's folders and nvm's, whatever the start-up files print", async () => {
  using home = createTemporaryFolder();
  const nvmBin = join(home.path, '.nvm/versions/node/v20/bin');
  mkdirSync(nvmBin, { recursive: true });
  const shell = join(home.path, 'shell');
  writeFileSync(shell, '#!/bin/sh\necho Welcome\nPATH=/agents:/usr/bin:/bin\neval "$2"\necho Bye', { mode: 0o755 });

  const env = { HOME: home.path, SHELL: shell, PATH: '/bin:/given' };
  await completeSearchPath(env);
  assert.equal(env.PATH, `${nvmBin}:/given:/agents:/usr/bin:/bin`);
});

test('PATH stays when the login shell is missing', async () => {
  const env = { HOME: '/nowhere', SHELL: '/nowhere/shell', PATH: '/bin:/given' };
  await completeSearchPath(env);
  assert.equal(env.PATH, '/bin:/given');
});

test('a quit goes on past a step that fails, and ends at its limit when one hangs', async (t) => {
  for (const level of ['info', 'warn', 'error'] as const) t.mock.method(console, level, () => {});
  const hanging = t.mock.fn(() => new Promise(() => {}));
  await runQuitCleanup({ fail: () => Promise.reject(new Error('no')), hang: hanging }, 20);
  assert.equal(hanging.mock.callCount(), 1);
});

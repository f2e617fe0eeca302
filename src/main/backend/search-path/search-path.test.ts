import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import { JsonFileBuilder, whenStoresWritten } from '../../base/storage/json-store.ts';
import { completeSearchPath } from './search-path.ts';

/** A home folder whose login shell runs `startUp` first. Each call of `completePath` is one start of the host. */
function createHome(t: TestContext, startUp: string) {
  const home = createTemporaryFolder();
  t.after(() => whenStoresWritten().then(home.remove));
  const config = JsonFileBuilder(join(home.path, 'config.txt'));
  const setShell = (script: string) =>
    writeFileSync(join(home.path, 'shell'), `#!/bin/sh\n${script}\neval "$2"`, { mode: 0o755 });
  setShell(startUp);
  async function completePath(): Promise<string> {
    const env = { HOME: home.path, SHELL: join(home.path, 'shell'), PATH: '/bin:/given' };
    await completeSearchPath(config, env);
    return env.PATH;
  }
  return { path: home.path, config, setShell, completePath };
}

test("PATH gains the login shell's folders and nvm's, whatever the start-up files print", async (t) => {
  const home = createHome(t, 'echo Welcome; PATH=/agents:/usr/bin:/bin');
  const nvmBin = join(home.path, '.nvm/versions/node/v20/bin');
  mkdirSync(nvmBin, { recursive: true });
  assert.equal(await home.completePath(), `${nvmBin}:/given:/agents:/usr/bin:/bin`);
});

test('PATH stays when the login shell fails', async (t) => {
  assert.equal(await createHome(t, 'exit 1').completePath(), '/bin:/given');
});

test('a slow login shell does not hold up a start that knows its last answer', async (t) => {
  const home = createHome(t, 'PATH=/first:/usr/bin:/bin');
  await home.completePath();
  home.setShell('sleep 1; PATH=/second:/usr/bin:/bin');
  assert.equal(await home.completePath(), '/given:/first:/usr/bin:/bin');
  await waitFor('the newer answer', () => String(home.config.getSync('system.loginShellPath')).includes('/second'));
});

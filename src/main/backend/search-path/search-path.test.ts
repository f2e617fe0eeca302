import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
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
  async function completePath(onLateChange = () => {}) {
    const env = { HOME: home.path, SHELL: join(home.path, 'shell'), PATH: '/bin:/given' };
    await completeSearchPath(config, onLateChange, env);
    return env;
  }
  return { path: home.path, config, setShell, completePath };
}

test("PATH gains the login shell's folders, and behind them nvm's, whatever the start-up files print", async (t) => {
  const home = createHome(t, 'echo Welcome; PATH=/agents:/usr/bin:/bin');
  const [older, newer] = ['v9.1.0', 'v20.1.0'].map((version) => join(home.path, '.nvm/versions/node', version, 'bin'));
  for (const folder of [older, newer]) mkdirSync(String(folder), { recursive: true });
  assert.equal((await home.completePath()).PATH, `/given:/agents:/usr/bin:/bin:${newer}:${older}`);
});

test('PATH stays when the login shell fails', async (t) => {
  assert.equal((await createHome(t, 'exit 1').completePath()).PATH, '/bin:/given');
});

test('a slow login shell does not hold up a start that knows its last answer, and its new one still counts', async (t) => {
  const home = createHome(t, 'PATH=/first:/usr/bin:/bin');
  await home.completePath();
  home.setShell('sleep 1; PATH=/second:/usr/bin:/bin');
  const changed = Promise.withResolvers<void>();
  const env = await home.completePath(changed.resolve);
  assert.equal(env.PATH, '/given:/first:/usr/bin:/bin');
  await changed.promise;
  assert.equal(env.PATH, '/given:/second:/usr/bin:/bin');
});

test('the first start goes on without a login shell that takes long, and learns its PATH later', async (t) => {
  const home = createHome(t, 'sleep 6; PATH=/agents:/usr/bin:/bin');
  const changed = Promise.withResolvers<void>();
  const env = await home.completePath(changed.resolve);
  assert.equal(env.PATH, '/bin:/given');
  await changed.promise;
  assert.equal(env.PATH, '/given:/agents:/usr/bin:/bin');
});

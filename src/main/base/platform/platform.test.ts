import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { resolveUserDataDirectory } from './user-data.ts';
import { forkWorker } from './worker.ts';

const defaultFolder = 'C:\\Data\\Orvel Rure';
const earlier = 'C:\\Data\\KestUi';
for (const { name, platform, existing, expected } of [
  {
    name: 'on Windows the folder of earlier releases is kept',
    platform: 'win32',
    existing: [earlier],
    expected: earlier,
  },
  { name: 'the default folder wins once it exists', platform: 'win32', existing: [earlier, defaultFolder] },
  { name: 'other systems never had another folder', platform: 'linux', existing: [earlier] },
] as const) {
  test(name, () => {
    const exists = (path: string) => existing.some((folder) => folder === path);
    const folder = resolveUserDataDirectory({ defaultFolder, isPackaged: true, platform, exists });
    assert.equal(folder, expected ?? defaultFolder);
  });
}

test('a worker exchanges values that JSON would lose', async (t) => {
  using folder = createTemporaryFolder();
  const script = join(folder.path, 'echo.mjs');
  writeFileSync(script, "process.on('message', (message) => process.send(message));");
  const worker = forkWorker(script, []);
  t.after(worker.kill);
  const message = new Map([['when', new Date(0)]]);
  assert.deepEqual(await new Promise((resolve) => worker.on('message', resolve).postMessage(message)), message);
});

test('a worker has platform services without registering any', async (t) => {
  using folder = createTemporaryFolder();
  const script = join(folder.path, 'ask.mjs');
  const services = `(await import('${import.meta.resolve('./services.ts')}')).getPlatformServices()`;
  writeFileSync(script, `process.send(${services}.paths.getDataDir());`);
  const worker = forkWorker(script, [], { env: { DATA_DIR: folder.path } });
  t.after(worker.kill);
  assert.equal(await new Promise((resolve) => worker.on('message', resolve).on('exit', resolve)), folder.path);
});

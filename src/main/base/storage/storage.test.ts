import assert from 'node:assert/strict';
import { cpSync, existsSync, mkdirSync, readlinkSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { getDataPath } from '../platform/folders.ts';
import { registerPlatformServices } from '../platform/services.ts';
import { StandalonePlatformServices } from '../platform/standalone-services.ts';
import { JsonFileBuilder } from './json-store.ts';
import { initStorage } from './storage.ts';

/** A machine of its own in a temporary folder. */
function useMachine(t: TestContext, { needsLinks = false } = {}) {
  const { path, remove } = createTemporaryFolder();
  t.after(remove);
  for (const level of ['info', 'error'] as const) t.mock.method(console, level, () => {});
  return { root: path, userData: useHome(path, needsLinks), oldFolder: join(path, 'kestui') };
}

function useHome(path: string, needsLinks = false): string {
  const userData = join(path, 'Application Support');
  const services = StandalonePlatformServices({ DATA_DIR: userData, IS_PACKAGED: 'true' });
  const paths = { getTempDir: () => path, getHomeDir: () => path, needsCliSafeSymlinks: () => needsLinks };
  registerPlatformServices({ ...services, paths: { ...services.paths, ...paths } });
  return userData;
}

test('the data of an old installation moves in', async (t) => {
  const { oldFolder } = useMachine(t);
  await JsonFileBuilder(join(oldFolder, 'kestui-config.txt')).set('language', 'de-DE');
  assert.equal((await initStorage()).ProcessConfig.getSync('language'), 'de-DE');
  assert.ok(!existsSync(oldFolder));
});

test('a move that failed is tried again at the next start', async (t) => {
  const { root, oldFolder } = useMachine(t);
  await JsonFileBuilder(join(oldFolder, 'kestui-config.txt')).set('language', 'de-DE');
  symlinkSync(join(root, 'nowhere'), join(oldFolder, 'linked'));
  await initStorage();
  assert.ok(existsSync(oldFolder));

  mkdirSync(join(root, 'nowhere'));
  const storage = await initStorage();
  assert.equal(storage.ProcessConfig.getSync('language'), 'de-DE');
});

test('old data never replaces settings that are there', async (t) => {
  const { oldFolder } = useMachine(t);
  await (await initStorage()).ProcessConfig.set('language', 'fr-FR');
  await JsonFileBuilder(join(oldFolder, 'kestui-config.txt')).set('language', 'de-DE');
  assert.equal((await initStorage()).ProcessConfig.getSync('language'), 'fr-FR');
  assert.ok(existsSync(oldFolder));
});

test('a new cache folder gets the settings and serves from the next start; one inside the old is refused', async (t) => {
  const { root } = useMachine(t);
  const first = await initStorage();
  await first.ProcessConfig.set('language', 'fr-FR');
  const before = first.getSystemDir();
  const picked = { cacheDir: join(root, 'cache'), rezuDir: join(root, 'work') };
  await assert.rejects(first.updateSystemDir({ ...picked, cacheDir: join(before.cacheDir, 'inner') }), /subdirectory/);
  await assert.rejects(first.updateSystemDir({ ...picked, rezuDir: '' }), /Not a full path/);
  await assert.rejects(first.updateSystemDir({ ...picked, rezuDir: join(import.meta.filename, 'work') }), /ENOTDIR/);

  await first.updateSystemDir(picked);
  assert.deepEqual(first.getSystemDir(), before);
  const second = await initStorage();
  assert.deepEqual(second.getSystemDir(), { ...before, ...picked });
  assert.equal(second.ProcessConfig.getSync('language'), 'fr-FR');
});

test('the usual folders stand in for chosen ones that are gone, until those are back', async (t) => {
  const { root } = useMachine(t);
  t.mock.method(console, 'warn', () => {});
  const usual = await initStorage();
  const before = usual.getSystemDir();
  const drive = join(root, 'drive');
  const picked = { rezuDir: join(drive, 'work'), logDir: join(drive, 'logs') };
  await usual.updateSystemDir({ ...before, ...picked });

  rmSync(drive, { recursive: true });
  writeFileSync(drive, '');
  assert.deepEqual((await initStorage()).getSystemDir(), before);
  rmSync(drive);
  assert.deepEqual((await initStorage()).getSystemDir(), { ...before, ...picked });
});

test('chosen folders are found again in a home that was copied, also when the old one is gone', async (t) => {
  const { root } = useMachine(t);
  t.mock.method(console, 'warn', () => {});
  const [former, present] = [join(root, 'anna'), join(root, 'ben')];
  useHome(former);
  const storage = await initStorage();
  await storage.ProcessConfig.set('language', 'fr-FR');
  await storage.updateSystemDir({ ...storage.getSystemDir(), rezuDir: join(former, 'work') });

  cpSync(former, present, { recursive: true });
  useHome(present);
  for (const prepare of [() => {}, () => rmSync(former, { recursive: true }), () => writeFileSync(former, '')]) {
    prepare();
    const moved = await initStorage();
    assert.equal(moved.ProcessConfig.getSync('language'), 'fr-FR');
    assert.equal(moved.getSystemDir().rezuDir, join(present, 'work'));
  }
});

test('where paths with blanks fail, the data folder is reached by a link, unless a real folder has its name', (t) => {
  const { root, userData } = useMachine(t, { needsLinks: true });
  const link = join(root, '.kestui');
  symlinkSync(join(root, 'elsewhere'), link);
  assert.equal(getDataPath(), link);
  assert.equal(readlinkSync(link), join(userData, 'kestui'));

  rmSync(link);
  mkdirSync(link);
  assert.equal(getDataPath(), join(userData, 'kestui'));
});

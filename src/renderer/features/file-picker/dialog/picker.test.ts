/*
 * These tests drive a picker through its public methods against a mocked backend and then read its
 * store or its choice. Most of them first replace the listing call through `serveFolders`, because
 * a picker lists a folder as soon as it starts or is sent to a path. The `t.mock` replacements
 * belong to the test context, so each test sets up its own.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { pretendPage } from '../../../../../test/support/page-globals.ts';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { createPicker, getParentFolder, type Picker } from './picker.ts';

/**
 * A trailing slash marks a folder. The plain `zip` has no dot before it, so a filter for the
 * extension `zip` must leave it out, while `one.ZIP` passes because case is ignored.
 */
const FOLDERS: Record<string, string[]> = { '/a': ['inner/', 'one.ZIP', 'two.tar.gz', 'zip'], '/b': ['other'] };

/**
 * `before` can hold back the answer for one folder, which lets a test decide the order in which
 * listings finish.
 */
function serveFolders(t: TestContext, before?: (dir: string) => Promise<void> | undefined): void {
  t.mock.method(ipcBridge.fs.getFilesByDir, 'invoke', async ({ dir }: { dir: string }) => {
    await before?.(dir);
    const names = FOLDERS[dir];
    if (!names) throw new Error('No such folder');
    return names.map((text) => {
      const name = text.replace('/', '');
      return { name, full_path: `${dir}/${name}`, is_dir: name !== text, is_file: name === text };
    });
  });
}

const listNames = (picker: Picker) => picker.store.get().entries.map(({ name }) => name);

/**
 * `goToTyped` reads the field before its first wait, so a later `type` cannot change where this
 * call goes.
 */
function goTo(picker: Picker, path: string): Promise<void> {
  picker.type(path);
  return picker.goToTyped();
}

test('up leads to the parent, and ends at the root', () => {
  for (const [folder, parent] of [
    ['/a/b', '/a'],
    ['/a//b/', '/a'],
    ['/a', '/'],
    ['/', '/'],
    ['', '/'],
    ['C:\\Users\\me', 'C:\\Users'],
    ['C:\\Users', 'C:\\'],
    ['C:\\', 'C:\\'],
  ] as const) {
    assert.equal(getParentFolder(folder), parent, folder);
  }
});

test('asked for a folder or an archive, it answers the folder until one file is selected', async (t) => {
  serveFolders(t);
  const filters = [{ name: 'Archives', extensions: ['zip', 'tar.gz'] }];
  const picker = createPicker({ defaultPath: '/a', properties: ['openFile', 'openDirectory'], filters });
  await picker.start();
  assert.deepEqual(listNames(picker), ['inner', 'one.ZIP', 'two.tar.gz']);
  assert.deepEqual(picker.getChoice(), ['/a']);
  // The first entry is skipped because choosing a folder would open it. Without `multiSelections`
  // the second archive replaces the first, so only `/a/two.tar.gz` remains.
  for (const entry of picker.store.get().entries.slice(1)) await picker.choose(entry);
  assert.deepEqual(picker.getChoice(), ['/a/two.tar.gz']);
});

test('a start folder that is gone leaves nothing to confirm', async (t) => {
  serveFolders(t);
  // A given `defaultPath` has no fallback: `start` stops after the failure, and `folder` is still
  // empty.
  const picker = createPicker({ defaultPath: '/gone', properties: ['openDirectory'] });
  await picker.start();
  assert.equal(picker.store.get().status, 'failed');
  assert.equal(picker.getChoice(), undefined);
});

test('when the last folder is gone, it begins as at the first time', async (t) => {
  serveFolders(t);
  // The stored `/gone` is tried first and fails, and only then is the home folder asked for, which
  // is `/b` here.
  pretendPage(t, { hostAPI: {}, localStorage: { getItem: () => '/gone', setItem() {} } });
  t.mock.method(ipcBridge.application.getPath, 'invoke', async () => '/b');
  const picker = createPicker({ properties: ['openDirectory'] });
  await picker.start();
  assert.deepEqual(picker.getChoice(), ['/b']);
});

test('a slow listing does not replace a later one', async (t) => {
  const slowAnswer = Promise.withResolvers<void>();
  serveFolders(t, (dir) => (dir === '/a' ? slowAnswer.promise : undefined));
  const picker = createPicker({ properties: ['openFile'] });
  const slow = goTo(picker, '/a');
  // The spaces are trimmed before listing. This second listing makes the number of the first one
  // outdated, so the late answer for `/a` is dropped.
  await goTo(picker, ' /b ');
  slowAnswer.resolve();
  await slow;
  assert.deepEqual(listNames(picker), ['other']);
});

test('confirming takes a folder that was only typed, and never the one before it', async (t) => {
  serveFolders(t);
  const picker = createPicker({ defaultPath: '/a', properties: ['openDirectory'] });
  await picker.start();
  picker.type('/missing');
  // The array is filled from left to right, so the status is read after confirming has ended. `/a`
  // is still the listed folder then, but it is not what was typed and must not be answered.
  assert.deepEqual([await picker.confirm(), picker.store.get().status], [undefined, 'failed']);
  picker.type('/b ');
  assert.deepEqual(await picker.confirm(), ['/b']);
});

test('"~" is the home folder', async (t) => {
  pretendPage(t, { hostAPI: {} });
  t.mock.method(ipcBridge.application.getPath, 'invoke', async () => '/home/me');
  const listed = t.mock.method(ipcBridge.fs.getFilesByDir, 'invoke', async () => []);
  const picker = createPicker({ properties: ['openDirectory'] });
  await goTo(picker, '~/code');
  // Only the tilde is replaced: `/home/me` plus `/code`.
  assert.equal(listed.mock.calls[0]?.arguments[0]?.dir, '/home/me/code');
  picker.type('~');
  assert.deepEqual(await picker.confirm(), ['/home/me']);
});

test('a path that is typed while the first folder loads stays in the field', async (t) => {
  serveFolders(t);
  const picker = createPicker({ defaultPath: '/a', properties: ['openDirectory'] });
  // Not awaited, so that the typing falls between the request and its answer.
  const started = picker.start();
  picker.type('/b');
  await started;
  assert.deepEqual(await picker.confirm(), ['/b']);
});

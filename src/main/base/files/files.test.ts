import assert from 'node:assert/strict';
import { existsSync, lstatSync, readFileSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import {
  copyDirectoryRecursively,
  copyFilesToDirectory,
  ensureDirectory,
  verifyDirectoryFiles,
} from './directories.ts';
import { readDirectoryRecursive, type TreeNode } from './tree.ts';

/** Each file holds its own name. Answers a function that gives paths in the folder. */
function createFiles(t: TestContext, ...names: string[]): (name: string) => string {
  const folder = createTemporaryFolder();
  t.after(folder.remove);
  writeFiles(folder.path, Object.fromEntries(names.map((name) => [name, name])));
  return (name) => join(folder.path, name);
}

function listPaths(node: TreeNode | null): string[] {
  return (node?.children ?? []).flatMap((child) => [child.relativePath, ...listPaths(child)]);
}

test('a file gives way to a folder; a link stays, also while its disk is away', (t) => {
  const at = createFiles(t, 'file', 'real/a');
  symlinkSync(at('disk/data'), at('away'));
  symlinkSync(at('real'), at('link'));
  for (const name of ['file', 'link']) ensureDirectory(at(name));
  assert.throws(() => ensureDirectory(at('away')), /unavailable: .*away$/);
  assert.ok(lstatSync(at('file')).isDirectory());
  assert.ok(lstatSync(at('away')).isSymbolicLink() && lstatSync(at('link')).isSymbolicLink());
  assert.ok(!existsSync(at('disk')));
});

test('a folder is never copied into itself, not through a link either', async (t) => {
  const at = createFiles(t, 'source/sub/a');
  symlinkSync(at('source'), at('alias'));
  await assert.rejects(copyDirectoryRecursively(at('source'), at('alias')), /into itself/);
  await assert.rejects(copyDirectoryRecursively(at('source'), at('alias/new')), /into its subdirectory/);
  await assert.rejects(copyDirectoryRecursively(at('source/sub'), at('source')), /parent directory/);
  assert.ok(!existsSync(at('source/new')));
});

test('a copy follows linked folders and can leave existing files alone', async (t) => {
  const at = createFiles(t, 'source/a', 'outside/b', 'target/a', 'other/a', 'other/linked');
  symlinkSync(at('outside'), at('source/linked'));
  await copyDirectoryRecursively(at('source'), at('target'), { overwrite: false });
  assert.equal(readFileSync(at('target/a'), 'utf8'), 'target/a');
  assert.equal(await verifyDirectoryFiles(at('source'), at('target')), true);
  assert.equal(await verifyDirectoryFiles(at('source'), at('other')), false);
});

test('files of one name that arrive in one millisecond all survive; only temporary sources go', async (t) => {
  t.mock.method(Date, 'now', () => 1000);
  const names = ['cache/temp/1/report.txt', 'cache/temp/2/report.txt', 'own/report.txt'];
  const at = createFiles(t, ...names, 'target/kept');
  const copies = await copyFilesToDirectory(at('target'), names.map(at), false, at('cache'));
  assert.deepEqual(
    copies.map((path) => readFileSync(path, 'utf8')),
    names,
  );
  assert.deepEqual(names.map(at).map(existsSync), [false, false, true]);
});

test('a tree lists folders first to its depth; a search keeps the ways to its matches at any depth', async (t) => {
  const at = createFiles(t, 'a.txt', 'z/deep/plan.md', 'z/other.md', 'node_modules/plan.js');
  assert.deepEqual(listPaths(await readDirectoryRecursive(at(''))), ['z', 'a.txt']);
  symlinkSync(at(''), at('z/loop'));
  const found = await readDirectoryRecursive(at(''), { search: { text: 'plan.' } });
  assert.deepEqual(listPaths(found), ['z', 'z/deep', 'z/deep/plan.md']);
  assert.equal(await readDirectoryRecursive(at('a.txt')), null);
});

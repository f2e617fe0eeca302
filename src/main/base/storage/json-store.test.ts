import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder } from '../../../../test/support/temporary-folder.ts';
import { conversationHistoryProxy } from './history.ts';
import { JsonFileBuilder } from './json-store.ts';

test('the file is the Base64 of the URI-encoded JSON, and ends with the last of several changes', async () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'deep/store.txt');
  const store = JsonFileBuilder(path);
  await store.set('a', 1);
  assert.equal(readFileSync(path, 'utf8'), 'JTdCJTIyYSUyMiUzQTElN0Q=');

  await Promise.all([store.set('b', 'فارسی'), store.set('c', [3]), store.remove('a')]);
  assert.deepEqual(JsonFileBuilder(path).toJsonSync(), { b: 'فارسی', c: [3] });
});

test('a damaged file reads as empty and is kept aside before the first write', async (t) => {
  t.mock.method(console, 'warn', () => {});
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'store.txt');
  writeFileSync(path, 'not base64!');
  const store = JsonFileBuilder(path);
  assert.deepEqual(store.toJsonSync(), {});

  await store.set('a', 1);
  const kept = readdirSync(folder.path).filter((name) => name !== 'store.txt');
  assert.deepEqual(
    kept.map((name) => readFileSync(join(folder.path, name), 'utf8')),
    ['not base64!'],
  );
});

test('a change whose write failed is stored by the next write', async (t) => {
  t.mock.method(console, 'error', () => {});
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'store.txt');
  mkdirSync(path);
  const store = JsonFileBuilder(path);
  await assert.rejects(store.set('a', 1));

  rmSync(path, { recursive: true });
  await store.set('b', 2);
  assert.deepEqual(JsonFileBuilder(path).toJsonSync(), { a: 1, b: 2 });
});

test('a store reads whole after each of ten kills in the middle of its writes', async () => {
  using folder = createTemporaryFolder();
  const path = join(folder.path, 'store.txt');
  const filler = 'x'.repeat(1_000_000);
  await JsonFileBuilder(path).set('filler', filler);
  const writer = `
    import { JsonFileBuilder } from ${JSON.stringify(import.meta.resolve('./json-store.ts'))};
    const store = JsonFileBuilder(${JSON.stringify(path)});
    for (let count = 0; ; count++) await store.set('count', count).then(() => console.log(count));`;

  for (let round = 0; round < 10; round++) {
    const child = spawn(process.execPath, ['--input-type=module', '--eval', writer]);
    await once(child.stdout, 'data');
    // Each round strikes at another point of a write.
    setTimeout(() => child.kill('SIGKILL'), round * 3);
    await once(child, 'exit');
    assert.ok(JsonFileBuilder(path).getSync('filler') === filler, `whole after kill ${round + 1}`);
  }
});

test('overlapping history writes end with the last, and a backup leaves an empty history', async () => {
  using folder = createTemporaryFolder();
  const history = conversationHistoryProxy(JsonFileBuilder(join(folder.path, 'base.txt')), folder.path);
  await Promise.all([history.set('c1', ['long'.repeat(500_000)]), history.set('c1', ['short'])]);
  assert.deepEqual(await history.get('c1'), ['short']);

  await history.backup('c1');
  assert.deepEqual(await history.get('c1'), []);
  assert.match(String(readdirSync(join(folder.path, 'kestui-chat-history/backup'))), /^c1_\d+\.txt$/);
  await assert.rejects(history.set('../escape', []), /Not a conversation id/);
});

/*
 * Drives the explorer's topic through real sockets against a running backend and real temporary
 * folders. The tests change the disk directly or by request, then check the answers, the pushed
 * notices and what is left on the disk. One backend is shared by all tests, while each sets up its
 * own folder, project and socket. Changes are reported some time after they happen, so the tests
 * wait for a matching notice before they go on.
 */
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { openProject } from '../../../../test/support/projects.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { openTopic } from '../../../../test/support/topic-client.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { FsDeltaChange, FsMonitorProtocol } from '../../../common/records/explorer.ts';

const backend = await startTestBackend();
after(() => backend.stop());

/**
 * The project is "work", and "outside" lies beside it, so that links and "../" paths have
 * something real to reach beyond the project's folder.
 */
async function setUp(files: Record<string, string>) {
  const folder = createTemporaryFolder();
  writeFiles(join(folder.path, 'work'), files);
  writeFiles(folder.path, { 'outside/secret.txt': 'secret' });
  const project = await openProject(backend, join(folder.path, 'work'));
  const fs = await openTopic<FsMonitorProtocol>(backend, 'fs');
  return {
    ...project,
    fs,
    outside: join(folder.path, 'outside'),
    subscribe: (...paths: string[]) => fs.request('fs/subscribe', { targets: paths.map((path) => project.ref(path)) }),
    // One delta may bundle several changes, so it is enough that the expected one is among them.
    told: (path: string, change: FsDeltaChange) =>
      fs.waitForNotice(
        'fs/delta',
        ({ target, changes }) => target.relative_path === path && changes.some((one) => isDeepStrictEqual(one, change)),
      ),
    // Runs when a test's `using` variable goes out of scope, also after a failed assertion.
    [Symbol.dispose]() {
      fs[Symbol.dispose]();
      folder.remove();
    },
  };
}

test('changes made from outside arrive as deltas, for subscribed directories only', async () => {
  using project = await setUp({ 'a.txt': 'a', 'b.txt': 'b', 'quiet/x': '', 'left/x': '' });
  const { fs, path, told } = project;
  await project.subscribe('', 'left');
  // A notification gets no answer. Subscribing and unsubscribing share one serial queue, so the
  // answer to the next subscribe shows that "left" is no longer followed. "unknown" was never
  // subscribed and must do no harm.
  fs.notify('fs/unsubscribe', { targets: [project.ref('left'), project.ref('unknown')] });
  await project.subscribe('');
  writeFiles(path(), { 'quiet/y': '', 'left/y': '', 'new.txt': '' });
  await told('', { op: 'added', name: 'new.txt', kind: 'file' });
  renameSync(path('a.txt'), path('c.txt'));
  await told('', { op: 'renamed', from: 'a.txt', to: 'c.txt' });
  // Many programs save this way. The new file has another inode, so "b.txt" counts as modified
  // although its name never went away.
  writeFileSync(path('b.tmp'), 'saved');
  renameSync(path('b.tmp'), path('b.txt'));
  await told('', { op: 'modified', name: 'b.txt' });
  rmSync(path('c.txt'));
  await told('', { op: 'removed', name: 'c.txt' });
  // The name departed a moment ago, so its return is told as "added" and also as "modified".
  writeFileSync(path('c.txt'), 'back');
  await told('', { op: 'modified', name: 'c.txt' });
  // A delta for "quiet" or "left" would carry that folder as its target and fail here.
  assert.ok(fs.notices('fs/delta').every(({ target }) => target.relative_path === ''));
});

test('a bad target costs only its own snapshot, and a missing directory is reported when it comes', async () => {
  using project = await setUp({ '.gitignore': 'dist/', 'dist/x': '' });
  symlinkSync(project.outside, project.path('link'));
  // The first target does not exist, the second leaves the project by its path and the third by a
  // link. Only the project's own folder can be listed.
  const { snapshots } = await project.subscribe('gone/deep', '../outside', 'link', '');
  assert.equal(snapshots.length, 1);
  assert.deepEqual(snapshots[0]?.entries[1], { name: 'dist', kind: 'dir', excluded: true });
  mkdirSync(project.path('gone/deep'), { recursive: true });
  // The window had no listing of this directory to compare with, so its arrival comes as a whole
  // snapshot. Later changes in it come as deltas.
  await project.fs.waitForNotice('fs/snapshot', ({ target }) => target.relative_path === 'gone/deep');
  writeFileSync(project.path('gone/deep/x'), '');
  await project.told('gone/deep', { op: 'added', name: 'x', kind: 'file' });
});

test('subscriptions follow a renamed directory', async () => {
  using project = await setUp({ 'src/util/x': '' });
  await project.subscribe('', 'src', 'src/util');
  await project.fs.request('fs/rename', { from: project.ref('src'), to: project.ref('lib') });
  // This may happen before the directory is watched under its new name. The subscription takes its
  // old listing along and is compared with the disk again, so "y" is reported either way.
  writeFileSync(project.path('lib/util/y'), '');
  await project.told('', { op: 'renamed', from: 'src', to: 'lib' });
  // The client never subscribed to "lib/util": its subscription to "src/util" was carried over
  // when "src" was renamed.
  await project.told('lib/util', { op: 'added', name: 'y', kind: 'file' });
});

test('no operation overwrites, leaves the folder or goes unanswered', async () => {
  using project = await setUp({ 'a.txt': 'a', 'b.txt': 'b', 'dir/a.txt': 'inner', 'dir/sub/x': '' });
  const { fs, ref, path } = project;
  symlinkSync(project.outside, path('link'));
  // "link/secret.txt" is refused because the parent of an entry is resolved through links.
  // "dir/.." normalizes to the project's folder itself, which cannot be removed.
  for (const [method, params, code] of [
    ['fs/createFile', { file: ref('a.txt') }, 'CONFLICT'],
    ['fs/mkdir', { dir: ref('dir') }, 'CONFLICT'],
    ['fs/rename', { from: ref('a.txt'), to: ref('b.txt') }, 'CONFLICT'],
    ['fs/move', { from: ref('a.txt'), to_dir: ref('dir') }, 'CONFLICT'],
    ['fs/move', { from: ref('dir'), to_dir: ref('dir/sub') }, 'BAD_REQUEST'],
    ['fs/copy', { from: ref('dir'), to_dir: ref('dir') }, 'BAD_REQUEST'],
    ['fs/rename', { from: ref('a.txt'), to: ref('../a.txt') }, 'PATH_OUTSIDE_SANDBOX'],
    ['fs/createFile', { file: ref(join(project.outside, 'x')) }, 'PATH_OUTSIDE_SANDBOX'],
    ['fs/remove', { target: ref('link/secret.txt') }, 'PATH_OUTSIDE_SANDBOX'],
    ['fs/remove', { target: ref('dir/..') }, 'FORBIDDEN'],
    ['fs/remove', { target: ref('nothing') }, 'FILE_NOT_FOUND'],
    ['fs/remove', 'rubbish', 'BAD_REQUEST'],
  ] as const) {
    await assert.rejects(fs.request(method, params), { data: { code } }, `${method} ${JSON.stringify(params)}`);
  }
  // The same link can be removed as an entry, since only its parent is resolved. What it leads to
  // has to survive.
  assert.equal(await fs.request('fs/remove', { target: ref('link') }), null);
  assert.ok(existsSync(join(project.outside, 'secret.txt')));
  const contents = ['a.txt', 'b.txt', 'dir/a.txt'].map((name) => readFileSync(path(name), 'utf8'));
  assert.deepEqual(contents, ['a', 'b', 'inner']);
});

test('a copy finds a free name, and a move reaches another folder of the project', async () => {
  using project = await setUp({ 'a.txt': 'a', 'dir/x': 'x' });
  const { fs, ref } = project;
  // Both rounds copy the same "a.txt", so the second finds "a copy.txt" taken and counts on.
  for (const name of ['a copy.txt', 'a copy 2.txt']) {
    assert.deepEqual(await fs.request('fs/copy', { from: ref('a.txt'), to_dir: ref() }), { to: ref(name) });
  }
  // The attached folder has a pe_id of its own. A rename between the two would be refused, so only
  // a move gets there.
  const { pe_id } = await project.attach(project.outside);
  await fs.request('fs/move', { from: ref('dir'), to_dir: { pe_id, relative_path: '' } });
  assert.deepEqual([existsSync(project.path('dir')), existsSync(join(project.outside, 'dir/x'))], [false, true]);
});

test('a search streams files to its own socket, skips excluded folders and keeps room for hits by name', async () => {
  const crowd = Object.fromEntries(Array.from({ length: 9 }, (_, index) => [`Notes/${index}`, '']));
  const skipped = { '.gitignore': 'out', 'out/notes': '', 'node_modules/notes': '' };
  using project = await setUp({ ...crowd, ...skipped, 'z/deep/NOTES.md': '', other: '' });
  using second = await openTopic<FsMonitorProtocol>(backend, 'fs');
  const roots = [project.ref()];
  const answers = await Promise.all([
    project.fs.request('fs/search', { roots, query: ' notes', limit: 4 }),
    second.request('fs/search', { roots, query: 'deep/no' }),
  ]);
  // The first search finds ten files, nine by their folder and one by its name, which is more than
  // its limit of 4. The second needs the slash: "deep/no" begins in the folder's path and ends in
  // the file's name.
  assert.deepEqual(answers, [
    { limit_reached: true, total: 4 },
    { limit_reached: false, total: 1 },
  ]);
  const found = (topic: typeof second) =>
    topic.notices('fs/searchMatch').flatMap(({ matches }) => matches.map((hit) => hit.relative_path));
  // Hits by path alone may take half the limit at first, here "Notes/0" and "Notes/1", and the
  // rest are held back. "NOTES.md" matches by name and goes in at once, then "Notes/2" fills the
  // last place.
  assert.deepEqual(found(project.fs), ['Notes/0', 'Notes/1', 'z/deep/NOTES.md', 'Notes/2']);
  assert.deepEqual(found(second), ['z/deep/NOTES.md']);
});

test('a typed name finds the file of a Mac, whose accents and syllables are stored in pieces', async () => {
  // NFD splits "ü" into a letter and a mark, and a Korean syllable into its parts. The queries are
  // typed in composed form, so they match only if both sides are folded alike.
  using project = await setUp({ ['Büro/계약서.pdf'.normalize('NFD')]: '' });
  const roots = [project.ref()];
  for (const query of ['büro', '계약', 'büro/계']) {
    assert.equal((await project.fs.request('fs/search', { roots, query })).total, 1, query);
  }
});

test("a socket's next search stops the one before", async () => {
  // A search looks at its abort signal once per folder, so 400 folders with one file each give it
  // many chances to stop. The default limit of 500 is not reached, so a full run totals 400.
  using project = await setUp(Object.fromEntries(Array.from({ length: 400 }, (_, index) => [`${index}/hit`, ''])));
  const search = () => project.fs.request('fs/search', { roots: [project.ref()], query: 'hit' });
  // On a busy machine the first may be through before the next is asked for.
  await waitFor('a search that was stopped', async () => {
    // Both are asked for without waiting in between. The second has to be complete in every round,
    // while the first only has to be cut short in one of them.
    const [first, second] = await Promise.all([search(), search()]);
    assert.equal(second.total, 400);
    return Number(first.total) < 400;
  });
});

import assert from 'node:assert/strict';
import { chmodSync, existsSync, readdirSync, readFileSync, rmSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { startTestBackend } from '../../../../test/support/backend.ts';
import { createRepository, PLAIN_GIT_ENVIRONMENT, runGit } from '../../../../test/support/git.ts';
import { openProject } from '../../../../test/support/projects.ts';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { openTopic } from '../../../../test/support/topic-client.ts';
import type { ScmAction, ScmMonitorProtocol, ScmStatus } from '../../../common/records/source-control.ts';

const home = createTemporaryFolder();
const env = { ...PLAIN_GIT_ENVIRONMENT, HOME: home.path, XDG_DATA_HOME: home.path };
const backend = await startTestBackend({ env });
after(() => backend.stop().then(home.remove));

const toRows = ({ resources }: ScmStatus) =>
  resources.map(({ file, state, staged }) => `${file.relative_path} ${state}${staged ? ' staged' : ''}`);

async function setUp(files: Record<string, string>, subfolder = '') {
  const folder = createTemporaryFolder();
  createRepository(folder.path, files);
  const project = await openProject(backend, join(folder.path, subfolder));
  const scm = await openTopic<ScmMonitorProtocol>(backend, 'scm');
  const list = async () => (await scm.request('scm/listRepositories', { project_id: project.id })).repositories;
  const repository = (await list())[0]?.repo_id;
  return {
    ...project,
    scm,
    list,
    repository,
    git: (...args: string[]) => runGit(folder.path, ...args),
    write: (contents: Record<string, string>) => writeFiles(folder.path, contents),
    read: (path: string) => readFileSync(project.path(path), 'utf8'),
    rows: async () => toRows(await scm.request('scm/status', { repository })),
    diff: (path: string, from: string, to: string) =>
      scm.request('scm/diff', { repository, file: project.ref(path), from, to }),
    act: async (action: ScmAction, ...paths: string[]) =>
      (await scm.request(`scm/${action}`, { repository, files: paths.map((path) => project.ref(path)) })).failed?.map(
        ({ file }) => file.relative_path,
      ),
    [Symbol.dispose]() {
      scm[Symbol.dispose]();
      folder.remove();
    },
  };
}

test('a file with staged and unstaged edits has two diffs, and discarding keeps the staged half', async () => {
  using repo = await setUp({ 'a b.txt': 'one\n' });
  repo.write({ 'a b.txt': 'two\n' });
  await repo.act('stage', 'a b.txt');
  repo.write({ 'a b.txt': 'three\n' });
  assert.deepEqual(await repo.rows(), ['a b.txt modified staged', 'a b.txt modified']);
  assert.match((await repo.diff('a b.txt', 'committed', 'staged')).patch ?? '', /-one\n\+two\n/);
  assert.match((await repo.diff('a b.txt', 'staged', 'working')).patch ?? '', /-two\n\+three\n/);
  assert.deepEqual(await repo.act('discard', 'a b.txt', 'unchanged'), ['unchanged']);
  assert.equal(repo.read('a b.txt'), 'two\n');
});

test('a new file shows its lines and is discarded into the trash, alone even when its name is a pattern', async () => {
  using repo = await setUp({ kept: '' });
  repo.write({ '*.txt': 'fresh\n', 'other.txt': '', blob: '\0' });
  assert.match((await repo.diff('*.txt', 'staged', 'working')).patch ?? '', /\+fresh\n/);
  assert.deepEqual(await repo.diff('blob', 'staged', 'working'), { binary: true });
  assert.deepEqual(await repo.act('discard', '*.txt'), []);
  assert.deepEqual(await repo.rows(), ['blob created', 'other.txt created']);
  const trash = join(home.path, 'Trash/files');
  assert.ok(readdirSync(trash).some((name) => readFileSync(join(trash, name), 'utf8') === 'fresh\n'));
});

test('a deleted file is not brought back over what has taken its place', async () => {
  using repo = await setUp({ notes: 'old', gone: 'back' });
  for (const name of ['notes', 'gone']) rmSync(repo.path(name));
  repo.write({ 'notes/precious': 'new' });
  assert.deepEqual(await repo.act('discard', 'notes', 'gone'), ['notes']);
  assert.deepEqual([repo.read('notes/precious'), repo.read('gone')], ['new', 'back']);
});

test('both halves of a rename are unstaged, also before the first commit', async () => {
  using repo = await setUp({ old: 'the same content\n' });
  repo.git('mv', 'old', 'new');
  assert.match((await repo.diff('new', 'committed', 'staged')).patch ?? '', /rename from old/);
  await repo.act('unstage', 'new');
  assert.deepEqual(await repo.rows(), ['old deleted', 'new created']);
  repo.git('checkout', '--orphan', 'unborn');
  await repo.act('stage', 'new');
  assert.deepEqual(await repo.act('unstage', 'new'), []);
  assert.ok((await repo.rows()).includes('new created'));
});

test('a conflict blocks the whole action, and a held lock is worth a retry', async () => {
  using repo = await setUp({ a: 'base\n' });
  for (const branch of ['left', 'right']) {
    repo.git('checkout', '-b', branch, 'main');
    repo.write({ a: `${branch}\n` });
    repo.git('commit', '-am', branch);
  }
  assert.throws(() => repo.git('merge', 'left'));
  repo.write({ b: '' });
  await assert.rejects(repo.act('stage', 'b', 'a'), { code: -32053 });
  repo.write({ '.git/index.lock': '' });
  utimesSync(repo.path('.git/index.lock'), 0, 0);
  await assert.rejects(repo.act('discard', 'b'), { code: -32051 });
  const status = await repo.scm.request('scm/status', { repository: repo.repository });
  assert.deepEqual([toRows(status), status.degraded], [['a conflicted', 'b created'], true]);
});

test("nothing that a repository's configuration names is run", async () => {
  using repo = await setUp({ 'a.txt': 'one\n', 'b.key': 'one\n', '.gitattributes': '*.key filter=a=b\n* diff=own' });
  const trap = repo.path('.git/hooks/post-index-change');
  repo.write({ '.git/hooks/post-index-change': `#!/bin/sh\ntouch ${repo.path('.git/ran')}\n` });
  chmodSync(trap, 0o755);
  const keys = ['core.fsmonitor', 'diff.external', 'diff.own.textconv', 'filter.a=b.clean', 'filter.a=b.process'];
  for (const key of keys) repo.git('config', key, trap);
  repo.write({ 'a.txt': 'two\n', 'b.key': 'two\n' });
  assert.deepEqual(await repo.rows(), ['a.txt modified', 'b.key modified']);
  assert.match((await repo.diff('b.key', 'staged', 'working')).patch ?? '', /\+two/);
  // Without its filter the key would be stored in the clear.
  assert.deepEqual(await repo.act('stage', 'a.txt', 'b.key'), ['b.key']);
  assert.equal(existsSync(repo.path('.git/ran')), false);
});

test('a repository above the project shows only the files inside, and follows work tree, index and head', async () => {
  using repo = await setUp({ 'app/a': '', outside: '' }, 'app');
  // As after a reconnect: a socket that has listed nothing.
  using scm = await openTopic<ScmMonitorProtocol>(backend, 'scm');
  const { statuses } = await scm.request('scm/subscribe', { repositories: [repo.repository, 'rubbish'] });
  assert.equal(statuses.length, 1);
  const told = (...rows: string[]) =>
    scm.waitForNotice('scm/statusChanged', (status) => isDeepStrictEqual(toRows(status), rows));
  repo.write({ outside: 'changed', 'app/new/deep/b': '' });
  await told('new/deep/b created');
  repo.write({ 'app/new/deep/c': '' });
  await told('new/deep/b created', 'new/deep/c created');
  repo.git('add', '.');
  await told('new/deep/b created staged', 'new/deep/c created staged');
  repo.git('checkout', '-b', 'topic');
  await scm.waitForNotice('scm/statusChanged', ({ head }) => head?.name === 'topic');
});

test('worktrees and repositories that come and go are announced', async () => {
  using repo = await setUp({ '.gitignore': '.trees' });
  repo.git('worktree', 'add', '.trees/fix');
  const { added } = await repo.scm.waitForNotice('scm/repositoriesChanged', (change) => Boolean(change.added?.length));
  const repo_id = added?.[0]?.repo_id ?? '';
  // Git notes the branch a moment after it has made the folder, and the notice may fall between the two.
  const { label, worktree_of, head } = (await repo.list()).find((listed) => listed.repo_id === repo_id) ?? {};
  assert.deepEqual([label, worktree_of, head], ['fix', repo.repository, { name: 'fix', detached: false }]);
  repo.git('worktree', 'remove', '.trees/fix');
  await repo.scm.waitForNotice('scm/repositoriesChanged', ({ removed = [] }) => removed.includes(repo_id));
});

test('without Git the listing says so', async () => {
  using folder = createTemporaryFolder();
  await using bare = await startTestBackend({ env: { PATH: folder.path, HOME: folder.path } });
  const { id } = await openProject(bare, folder.path);
  using scm = await openTopic<ScmMonitorProtocol>(bare, 'scm');
  await assert.rejects(scm.request('scm/listRepositories', { project_id: id }), { code: -32052 });
});

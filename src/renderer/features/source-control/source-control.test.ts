/*
 * Tests the source control store against a scripted topic, and the pure helpers for outcomes,
 * groups, rows and heights by their results. The store tests begin with `setUp`, which leaves
 * project 'project' listed with repositories 'a' and 'b', and then deliver notifications or
 * answers and read the view.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createScriptedTopic } from '../../../../test/support/scripted-topic.ts';
import { describeOutcome } from './store/outcome.ts';
import { groupScmResources, scmResourceKey } from './store/resources.ts';
import { createScmStore } from './store/store.ts';
import { computeChangesBodyHeight } from './store/ui-state.ts';
import { groupRepositoriesWithWorktrees, listChangeRows } from './views/rows.ts';

// The store logs failed status requests with `console.debug`, which would clutter the test output.
mock.method(console, 'debug', () => {});

const repository = (repo_id: string, fields = {}) => ({
  repo_id,
  label: repo_id,
  capabilities: { staging: true },
  ...fields,
});
const resource = (path: string) => ({ file: { pe_id: 'p', relative_path: path }, state: 'modified', staged: false });

/**
 * Switches the project while the first listing is still open. The answer with id 1 belongs to
 * 'left' and comes too late, so the store has to drop 'late' and take only the second listing.
 */
async function setUp() {
  const topic = createScriptedTopic();
  const store = createScmStore(topic.transport);
  store.setScmProject('left');
  store.setScmProject('project');
  await topic.deliver({ id: 1, result: { repositories: [repository('late')] } });
  await topic.answer('scm/listRepositories', { result: { repositories: [repository('a'), repository('b')] } });
  return { topic, store };
}

test('the highest seq wins until the connection is new', async () => {
  const { topic, store } = await setUp();
  async function offer(seq: number) {
    await topic.deliver({ method: 'scm/statusChanged', params: { repository: { repo_id: 'a' }, seq, resources: [] } });
    return store.view.get().statuses.a?.seq;
  }
  // Sequence 5 is below the 7 already held, so the view stays at 7, and 8 replaces it.
  assert.deepEqual([await offer(7), await offer(5), await offer(8)], [7, 7, 8]);
  // A new connection may count from the start again, so 1 is taken after 8. Both repositories are
  // subscribed twice in all: after the listing and after the reconnect.
  await topic.reconnect();
  assert.equal(await offer(1), 1);
  assert.deepEqual(await topic.listSent('scm/subscribe'), Array(2).fill({ repositories: ['a', 'b'] }));
});

test('removal wins, ends the selection, and only added repositories join', async (t) => {
  const { topic, store } = await setUp();
  const warn = t.mock.method(console, 'warn', () => {});
  store.selectRepository('a');
  // 'a' is both removed and added, and stays out; 'c' is new and joins; 'd' is merely changed but
  // unknown, so it is ignored. That leaves 'b' and 'c', clears the selection of 'a' and gives one
  // warning.
  const params = {
    project_id: 'project',
    removed: ['a'],
    added: ['a', 'c'].map((id) => repository(id)),
    changed: [repository('d')],
  };
  await topic.deliver({ method: 'scm/repositoriesChanged', params });
  const { repositories, selectedRepoId } = store.view.get();
  assert.deepEqual([repositories.map(({ repo_id }) => repo_id), selectedRepoId], [['b', 'c'], null]);
  assert.equal(warn.mock.callCount(), 1);
});

test('each end of an action is reported for what it is', async () => {
  const { topic, store } = await setUp();
  const resources = [resource('x'), resource('y')];
  // Returns a function, so that the answer is given only after the action has sent its request.
  const answer = (outcome: { result: unknown } | { error: object }) => () => topic.answer('scm/stage', outcome);
  // Each row holds how the request ends, then the expected tone, text key, retry flag and number
  // of failed rows, counted from the start of `resources`.
  for (const [end, tone, message, retryable, failedRows] of [
    [answer({ result: {} }), 'success', 'okStage', false, 0],
    [answer({ result: { failed: resources.slice(0, 1) } }), 'warning', 'partial', false, 1],
    [answer({ result: { failed: resources } }), 'error', 'allFailed', false, 2],
    [answer({ error: { code: -32053 } }), 'error', 'rejectedBlocked', false, 0],
    [answer({ error: { code: -32051 } }), 'error', 'rejectedFailed', true, 0],
    [topic.reconnect, 'warning', 'outcomeUnknown', false, 0],
    [undefined, 'error', 'notSent', true, 0],
  ] as const) {
    // A row without an end stands for a closed connection, over which the request is not sent.
    topic.isOpen = end !== undefined;
    await Promise.all([store.runScmAction({ action: 'stage', repoId: 'a', resources }), end?.()]);
    const { outcome } = store.view.get();
    assert.ok(outcome);
    // The text function returns its key, so messages compare without translations; `detail` is
    // left out.
    const { detail: _, ...report } = describeOutcome(outcome, (key) => key);
    assert.deepEqual(report, {
      tone,
      message,
      retryable,
      failedRowKeys: resources.slice(0, failedRows).map(scmResourceKey),
    });
  }
});

test('the tree joins lone directories, and worktrees follow their repository', () => {
  // 'a' and 'b' hold nothing but one directory each, so they merge into one label with 'c'. The
  // directory is expected before the file 'z', and its files by name, whatever the input order.
  const groups = groupScmResources(['z', 'a/b/c/y', 'a/b/c/x'].map(resource), true);
  const labels = listChangeRows(groups, { viewMode: 'tree' }).map((row) =>
    row.kind === 'directory' ? row.label : row.kind === 'resource' && row.resource.file.relative_path,
  );
  assert.deepEqual(labels, ['a / b / c', 'a/b/c/x', 'a/b/c/y', 'z']);

  // 'fix' follows its repository and disappears when 'Main' is collapsed. The repository of 'lost'
  // is not in the list, so it stands by itself and stays.
  const repositories = [
    repository('fix', { worktree_of: 'Main' }),
    repository('Main'),
    repository('lost', { worktree_of: '?' }),
  ];
  const order = (collapsed: string[]) => groupRepositoriesWithWorktrees(repositories, collapsed).map(({ key }) => key);
  assert.deepEqual(
    [order([]), order(['Main'])],
    [
      ['lost', 'Main', 'fix'],
      ['lost', 'Main'],
    ],
  );
});

test('the changes always leave the repositories some room', () => {
  // In a panel of 500 the most is 500 - 24 - 40 = 436, which cuts 1000 down; without a stored
  // height the share gives 500 * 0.6 = 300.
  assert.deepEqual([computeChangesBodyHeight(1000, 500), computeChangesBodyHeight(undefined, 500)], [436, 300]);
});

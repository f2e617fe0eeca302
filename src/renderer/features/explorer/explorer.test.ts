/*
 * Tests the explorer's tree, its directory subscriptions and two small rules, for drops and for
 * file addresses. `setUp` connects a store and its subscriptions to a scripted topic, opens the
 * listed directories and answers their subscription with snapshots. After that a test sends
 * changes as `fs/delta`, reads the visible tree through `titles` and checks which requests went
 * out.
 */
import assert from 'node:assert/strict';
import { mock, test } from 'node:test';
import { createScriptedTopic } from '../../../../test/support/scripted-topic.ts';
import { makeExplorerKey } from '../../../common/explorer-keys.ts';
import { createDirectorySubscriptions } from '../../state/explorer/directories.ts';
import { createFsTopic } from '../../state/explorer/fs-client.ts';
import { toFileUri } from './panel/file-uri.ts';
import { planDrop } from './tree/drop-rules.ts';
import { flattenTree } from './tree/model.ts';
import { createExplorerStore } from './tree/store.ts';

mock.method(console, 'debug', () => {});

const ref = (relative_path: string, pe_id = 'p') => ({ pe_id, relative_path });
const key = (path: string) => makeExplorerKey('p', path);
const targets = (...paths: string[]) => ({ targets: paths.map((path) => ref(path)) });

/**
 * The keys of `listings` are directory paths, relative to the root; a name with a dot becomes a
 * file, any other a directory.
 */
async function setUp(listings: Record<string, string[]>) {
  const topic = createScriptedTopic();
  const subscriptions = createDirectorySubscriptions(createFsTopic(topic.transport));
  const store = createExplorerStore(subscriptions);
  store.setExplorerProject('project', [{ pe_id: 'p', title: 'Root', role: 'workspace', runtimeStatus: 'available' }]);
  // `closed/inner` is expanded below a directory that is not, so the next check expects no
  // subscription for it.
  store.setExpandedKeys([...Object.keys(listings), 'closed/inner'].map(key));
  assert.deepEqual(await topic.listSent('fs/subscribe'), [targets(...Object.keys(listings))]);
  const snapshots = Object.entries(listings).map(([path, names]) => ({
    target: ref(path),
    entries: names.map((name) => ({ name, kind: name.includes('.') ? 'file' : 'dir' })),
  }));
  await topic.answer('fs/subscribe', { result: { snapshots } });
  return {
    topic,
    store,
    subscriptions,
    change: (...changes: object[]) => topic.deliver({ method: 'fs/delta', params: { target: ref(''), changes } }),
    titles() {
      const { treeData, expanded } = store.snapshot.get();
      return flattenTree(treeData, new Set(expanded))
        .map(({ title }) => title)
        .join(' ');
    },
  };
}

test('a renamed directory stays open without a new subscription, and a removed one is forgotten', async () => {
  const { topic, store, change, titles } = await setUp({ '': ['a.md', 'src'], src: ['util'], 'src/util': ['x.ts'] });
  // The rename keeps `util` open below `lib`, and `B.md` sorts after `a.md` despite its capital.
  await change({ op: 'renamed', from: 'src', to: 'lib' }, { op: 'added', name: 'B.md', kind: 'file' });
  assert.equal(titles(), 'Root lib util x.ts a.md B.md');
  const before = store.snapshot.get();
  await change({ op: 'modified', name: 'a.md' }, { op: 'renamed', from: 'unknown', to: 'a.md' });
  // Changes without effect must give back the same snapshot object, not merely an equal one.
  assert.equal(store.snapshot.get(), before);
  // The new `lib` shares only the name with the old one: `util` no longer shows below it.
  await change({ op: 'removed', name: 'lib' }, { op: 'added', name: 'lib', kind: 'dir' });
  assert.equal(titles(), 'Root lib a.md B.md');
  assert.equal((await topic.listSent('fs/subscribe')).length, 1);
  assert.deepEqual(await topic.listSent('fs/unsubscribe'), []);
});

test('a directory is given up only by its last holder, and all are asked for again after a reconnect', async () => {
  const { topic, store, subscriptions, change } = await setUp({ '': ['a', 'b'], a: [], b: [] });
  const onReset = mock.fn();
  subscriptions
    .hold({ getWanted: () => new Set([key('a')]), onSnapshot() {}, onDelta() {}, onReset })
    .scheduleReconcile();
  await topic.listSent('fs/subscribe');
  // The store lets go of `a` and `b`, but `a` has a second holder, so only `b` is unsubscribed.
  store.setExpandedKeys([key('')]);
  assert.deepEqual(await topic.listSent('fs/unsubscribe'), [targets('b')]);
  // The backend ends that subscription; its holder still wants to hear when the directory is back.
  await change({ op: 'removed', name: 'a' });
  await topic.reconnect();
  // `a` is asked for again although it was removed, since its holder still wants it.
  assert.deepEqual((await topic.listSent('fs/subscribe')).slice(2), [targets('a'), targets(''), targets('a')]);
  assert.equal(onReset.mock.callCount(), 1);
});

test('a drop moves within a folder and copies between folders, the other way with the modifier', () => {
  // `src` into `src2` is a move, so a shared beginning of the name does not count as lying inside.
  // Dropping a root, or a folder into its own subfolder, gives undefined.
  for (const [source, destination, hasModifier, expected] of [
    [ref('src/a.txt'), ref('src'), false, undefined],
    [ref('src/a.txt'), ref('src'), true, 'copy'],
    [ref('src'), ref('src2'), false, 'move'],
    [ref('src'), ref('src', 'other'), false, 'copy'],
    [ref('src'), ref('', 'other'), true, 'move'],
    [ref('src'), ref('src/util'), true, undefined],
    [ref(''), ref('', 'other'), false, undefined],
  ] as const) {
    assert.equal(planDrop(source, destination, hasModifier), expected);
  }
});

test("a folder's address leads to that folder, whatever its name", () => {
  assert.equal(toFileUri('C:\\Users\\me\\My Project'), 'file:///C:/Users/me/My%20Project');
  // In a path without a drive letter the backslash belongs to the name and is encoded, while above
  // it separates folders.
  assert.equal(toFileUri('/a/50% #1?\\x'), 'file:///a/50%25%20%231%3F%5Cx');
});

/*
 * Checks the order in which the history lists its chats, and how the sort keys of pinned chats are
 * made and renewed. The first two tests run a fixed set of chats through grouping and then through
 * the list of visible ids, with a pretended local storage because grouping reads folder times from
 * it. The others call the sort key functions directly.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { pretendPage } from '../../../../test/support/page-globals.ts';
import type { Conversation, ConversationExtra } from '../../../common/records/conversation.ts';
import { getVisibleConversationIds, groupConversationHistory } from './grouping.ts';
import { needsSortOrderRenormalize, planMove, renormalizeSortOrders, sortOrderBetween } from './sort-order.ts';
import { touchWorkspaceUpdateTime } from './workspace-times.ts';

function chat(id: string, modified_at: number, extra: ConversationExtra = {}): Conversation {
  return { id, name: id, type: 'acp', created_at: 1, modified_at, extra };
}

const inApp = { workspace: '/code/app', custom_workspace: true };
/**
 * The chat "temporary" has the folder's path but no custom_workspace, so it stays loose. The chat
 * "teammate" is pinned and recent, yet is missing from the results because it has a teamId.
 */
const CHATS = [
  chat('app-old', 10, inApp),
  chat('loose', 50),
  chat('temporary', 20, { workspace: '/code/app', custom_workspace: false }),
  chat('app-new', 30, inApp),
  chat('pinned-early', 99, { pinned: true, pinned_at: 1 }),
  chat('pinned-late', 1, { pinned: true, pinned_at: 2, ...inApp }),
  chat('ordered', 1, { pinned: true, sortOrder: 2000 }),
  chat('teammate', 99, { pinned: true, teamId: 't' }),
];

function listVisible(expandedWorkspaces: string[]): string {
  const history = groupConversationHistory(CHATS, (key) => key);
  return getVisibleConversationIds({ ...history, expandedWorkspaces, siderCollapsed: false }).join(' ');
}

test('pinned chats come first, then folders and loose chats by their latest activity', (t) => {
  pretendPage(t, { localStorage: { getItem: () => 'not JSON' } });
  // The folder's time is 30 and that of "loose" is 50, yet the folder's chats come first, since
  // folders are listed before loose chats. Closing it hides two chats, but not "pinned-late",
  // which has the same folder.
  assert.equal(listVisible(['/code/app']), 'ordered pinned-late pinned-early app-new app-old loose temporary');
  assert.equal(listVisible([]), 'ordered pinned-late pinned-early loose temporary');
});

test('a folder that was just used rises to the top', (t) => {
  const stored = new Map<string, string>();
  // The methods of a Map throw when called on another object, hence the binding.
  pretendPage(t, { localStorage: { getItem: stored.get.bind(stored), setItem: stored.set.bind(stored) } });
  touchWorkspaceUpdateTime('/code/app');
  assert.match(listVisible(['/code/app']), /app-new app-old loose temporary$/);
});

test('keys of pinned chats are handed out anew once a gap is used up', () => {
  const items = [1000, sortOrderBetween(1000, 1001), 1001].map((sortOrder) => ({ id: 'c', sortOrder }));
  assert.ok(needsSortOrderRenormalize(items));
  assert.ok(!needsSortOrderRenormalize(renormalizeSortOrders(items)));
  // With a neighbour on one side only, the key lies 1000 beyond it.
  assert.deepEqual([sortOrderBetween(undefined, 0), sortOrderBetween(0, undefined)], [-1000, 1000]);
});

test('a pinned chat stays where it was dropped, whichever keys were stored before', () => {
  // Each case holds the stored keys of a, b and c, the moved chat, its target, and the keys
  // expected to change. In the third, a would have to fit between 1000 and 1000.5, so the keys are
  // dealt out anew; b keeps 1000 and is therefore not listed.
  for (const [keys, id, targetId, expected] of [
    [[], 'a', 'b', 'b:2000 a:2500 c:3000'],
    [[1000, 2000, 3000], 'c', 'a', 'c:0'],
    [[500, 1000, 1000.5], 'a', 'b', 'a:2000 c:3000'],
    [[9000], 'c', 'b', 'a:1000 c:2000 b:3000'],
    [[], 'a', 'a', ''],
  ] as const) {
    // Past the end of the list, at() gives undefined, so a short list leaves the later chats
    // without a key.
    const items = ['a', 'b', 'c'].map((name, index) => ({ id: name, sortOrder: keys.at(index) }));
    assert.equal(
      planMove(items, id, targetId)
        .map((item) => `${item.id}:${item.sortOrder}`)
        .join(' '),
      expected,
    );
  }
});

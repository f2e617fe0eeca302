/*
 * Checks how the activity feed merges pages with records that arrive live, and how its items
 * become lanes and time labels. Pages are released by hand, so a test decides what happens while
 * one is under way. The expected lists show the feed's order of insertion; sorting by time is seen
 * in the lanes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setImmediate as settled } from 'node:timers/promises';
import type { TeamActivityItem, TeamActivityPage } from '../../../../common/records/team.ts';
import { createActivityFeed } from './feed.ts';
import { ACTIVITY_FALLBACK_LANE, buildLanes, formatActivityTime, parseActivityControls, recordOf } from './items.ts';

/**
 * The id comes from the time, so two tasks with the same time are two copies of one record.
 */
const task = (created_at: number, status = 'pending', owner = 'a'): TeamActivityItem => ({
  kind: 'task',
  task: { id: `t${created_at}`, subject: '', status, owner, created_at },
});
const mail = (id: string, from_agent_id: string, to_agent_id: string, msg_type = 'message'): TeamActivityItem => ({
  kind: 'message',
  message: { id, from_agent_id, to_agent_id, msg_type, summary: '', content: '', files: [], read: true, created_at: 1 },
});

/**
 * Holds back the answer to each request until reply is called, which serves the oldest one first.
 * The first request is already out on return, as reset starts it.
 */
function openFeed(direction: 'asc' | 'desc') {
  const replies: ((page: TeamActivityPage) => void)[] = [];
  const feed = createActivityFeed(direction, () => new Promise((resolve) => replies.push(resolve)));
  async function reply(has_more: boolean, ...items: TeamActivityItem[]): Promise<void> {
    replies.shift()?.({ items, has_more, next_cursor: null });
    // Lets the feed's own promise steps finish, or the list would be read before the page is in
    // it.
    await settled();
  }
  feed.reset();
  return { feed, reply, list: () => [...feed.get().items.values()] };
}

test('what happens while a page travels is kept, and wins over the older copy in the page', async () => {
  const { feed, reply, list } = openFeed('desc');
  for (const item of [task(5, 'completed'), task(6), task(1)]) feed.receive(item);
  await reply(true, task(5), task(4));
  // The live copy of t5 stays completed. t1 is older than t4, where the page ends with more to
  // follow, so it is left out until its own page comes.
  assert.deepEqual(list(), [task(5, 'completed'), task(4), task(6)]);
});

test('oldest first, a new record joins only after the last page; a page from before a reset never does', async () => {
  const { feed, reply, list } = openFeed('asc');
  // A second reset puts a second request out. The first reply, with t9, then answers the outdated
  // one and must leave no trace.
  feed.reset();
  await reply(false, task(9));
  await reply(true, task(1));
  // Comes while later pages are still due, so it is not listed: it would stand ahead of records
  // not yet loaded.
  feed.receive(task(3));
  void feed.loadMore();
  await reply(false, task(2));
  feed.receive(task(4));
  assert.deepEqual(list(), [task(1), task(2), task(4)]);
});

test('mail stands with its receiver, a broadcast with its sender, and what has no member in a lane of its own', () => {
  const items = [
    mail('m1', 'user', 'b'),
    mail('m2', 'a', '*'),
    mail('m3', 'b', 'a', 'idle_notification'),
    task(2),
    task(3, 'completed'),
    task(4, 'pending', 'gone'),
  ];
  const lanesWith = (stored: object) =>
    buildLanes(items, ['a', 'b'], parseActivityControls(JSON.stringify(stored), ['a', 'b'])).map(
      (lane) => `${lane.id}: ${lane.items.map((item) => recordOf(item).id)}`,
    );
  // 'gone' is not in the team, so the choice falls away and all lanes show. By default the newest
  // is first, and the idle notification m3 and the completed t3 are hidden. t4 belongs to nobody
  // present and goes to the fallback lane.
  assert.deepEqual(lanesWith({ selectedMembers: ['gone'] }), ['a: t2,m2', 'b: m1', `${ACTIVITY_FALLBACK_LANE}: t4`]);
  const all = { sortDirection: 'asc', showSystemMessages: true, showTerminalTasks: true };
  // Choosing a leaves out the fallback lane as well. m3 now shows with its receiver a, and the two
  // messages of time 1 come before t2 and t3.
  assert.deepEqual(lanesWith({ ...all, selectedMembers: ['a'] }), ['a: m2,m3,t2,t3']);
});

test('a time says as much of its date as differs from today', () => {
  // Months count from 0, so 5 is June. The three times are from today, from another day of this
  // year and from another year.
  const labels = [new Date(2026, 5, 7, 9, 5), new Date(2026, 0, 2, 9, 5), new Date(2025, 5, 7, 9, 5)].map(
    (time) => formatActivityTime(time.getTime(), new Date(2026, 5, 7, 20)).label,
  );
  assert.deepEqual(labels, ['09:05', '01-02 09:05', '2025-06-07 09:05']);
});

/*
 * Supplies the board with its activity feed and with the tasks that other tasks wait for. A keeper
 * outlives the board component: it hands out one feed per choice of direction and content, loads
 * it when it is first followed, and passes team events on to it. The feed hook asks for the feed
 * while rendering and follows it in an effect, so rendering starts no request. The blocker hook
 * works on the items loaded so far and asks the backend for the rest.
 */
import { createContext, useEffect, useMemo, useState } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { TeamActivityItem, TeamTask } from '../../../../common/records/team.ts';
import { useStore } from '../../../base/react/store.ts';
import { onTeamEvent, stopTogether } from '../../../state/teams/team-events.ts';
import { createActivityFeed } from './feed.ts';
import type { ActivityControls } from './items.ts';

const ACTIVITY_PAGE_SIZE = 100;
/**
 * The filter's names on the left, the backend's kinds on the right.
 */
const KINDS = { all: 'all', messages: 'message', tasks: 'task' } as const;

export const TeamActivityContext = createContext<{
  resolve(taskId: string): TeamTask | undefined;
  /** False when the task has no card on the board. */
  highlightTask(taskId: string): boolean;
}>({ resolve: () => undefined, highlightTask: () => false });

type Feed = ReturnType<typeof createActivityFeed>;
type FeedChoice = Pick<ActivityControls, 'sortDirection' | 'contentFilter'>;
export type FeedKeeper = ReturnType<typeof createFeedKeeper>;

/** Holds the board's last feed while the team is open, so that coming back to the board shows at once what is on it. */
export function createFeedKeeper(team_id: string) {
  // The two can differ for a moment: `last` changes during a render, `followed` only in the effect
  // after it.
  let last: { choice: string; feed: Feed } | undefined;
  let followed: { feed: Feed; stop(): void } | undefined;

  function get({ sortDirection: direction, contentFilter }: FeedChoice): Feed {
    const choice = `${direction} ${contentFilter}`;
    // Only the latest choice is kept. Going from "desc all" to "asc all" and back builds a new,
    // empty feed.
    if (last?.choice !== choice) {
      const query = { team_id, limit: ACTIVITY_PAGE_SIZE, direction, kind: KINDS[contentFilter] };
      const feed = createActivityFeed(direction, (cursor) =>
        ipcBridge.team.listActivity.invoke({ ...query, cursor_ts: cursor?.ts, cursor_id: cursor?.id }),
      );
      last = { choice, feed };
    }
    return last.feed;
  }

  /** It goes on until another feed is followed, or `stop` is called. */
  function follow(feed: Feed): void {
    // Coming back to the feed that is still followed keeps its items and listeners. Only a failed
    // load is tried again.
    if (followed?.feed === feed) {
      if (feed.get().error) void feed.loadMore();
      return;
    }
    stop();
    // Loads the first page, and drops the answer to any request still under way. The listeners are
    // added in the same turn, so no event can slip in between.
    feed.reset();
    // A task event without a task does not say what changed, so the feed starts over. It does so
    // after a reconnect too, since events may have been missed.
    const stopListening = stopTogether([
      onTeamEvent(team_id, ipcBridge.team.mailboxChanged, ({ message }) => feed.receive({ kind: 'message', message })),
      onTeamEvent(team_id, ipcBridge.team.taskChanged, ({ task }) =>
        task ? feed.receive({ kind: 'task', task }) : feed.reset(),
      ),
      ipcBridge.realtime.reconnected.on(feed.reset),
    ]);
    followed = { feed, stop: stopListening };
  }

  function stop(): void {
    followed?.stop();
    followed = undefined;
  }

  return { get, follow, stop };
}

export function useTeamActivityFeed(feeds: FeedKeeper, { sortDirection, contentFilter }: FeedChoice) {
  const feed = useMemo(() => feeds.get({ sortDirection, contentFilter }), [feeds, sortDirection, contentFilter]);
  // The effect returns no cleanup on purpose of the keeper's life: leaving the board does not end
  // the following, which lasts until `stop`.
  useEffect(() => feeds.follow(feed), [feeds, feed]);
  return { ...useStore(feed), loadMore: feed.loadMore };
}

/** The tasks that loaded ones wait for. Those on pages that are not loaded are fetched together. */
export function useTaskBlockerResolver(team_id: string, items: ReadonlyMap<string, TeamActivityItem>) {
  const [fetched, setFetched] = useState<ReadonlyMap<string, TeamTask>>(new Map());
  const loaded = useMemo(
    () =>
      new Map(
        [...items.values()].flatMap((item) => (item.kind === 'task' ? [[item.task.id, item.task] as const] : [])),
      ),
    [items],
  );
  const blockerIds = new Set([...loaded.values()].flatMap(({ blocked_by }) => blocked_by ?? []));
  // Joined into one string so that the effect below compares by content. An array would be new at
  // each render and would ask again each time.
  const missingIds = [...blockerIds].filter((id) => !loaded.has(id) && !fetched.has(id)).join();

  useEffect(() => {
    const keep = (tasks: TeamTask[]) =>
      setFetched((all) => new Map([...all, ...tasks.map((task) => [task.id, task] as const)]));
    // A chip that cannot be resolved shows the id.
    if (missingIds) ipcBridge.team.listTasks.invoke({ team_id, ids: missingIds.split(',') }).then(keep, () => {});
    // Keeps every changed task, also those no loaded task waits for yet, so a later lookup may
    // need no request.
    return onTeamEvent(team_id, ipcBridge.team.taskChanged, ({ task }) => task && keep([task]));
  }, [team_id, missingIds]);

  // The loaded copy wins, since the feed keeps it up to date.
  return (taskId: string) => loaded.get(taskId) ?? fetched.get(taskId);
}

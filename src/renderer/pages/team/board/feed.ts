import type { TeamActivityItem, TeamActivityPage } from '../../../../common/records/team.ts';
import { createStore } from '../../../base/react/store.ts';
import { compareItems, keyOf } from './items.ts';

interface FeedState {
  items: ReadonlyMap<string, TeamActivityItem>;
  /** Absent until the first page is in. */
  paging?: Omit<TeamActivityPage, 'items'>;
  isLoading: boolean;
  error?: unknown;
}

type LoadPage = (cursor: TeamActivityPage['next_cursor'] | undefined) => Promise<TeamActivityPage>;

/** A team's mail and tasks in one order: pages from the backend, and what happens meanwhile. */
export function createActivityFeed(direction: 'asc' | 'desc', loadPage: LoadPage) {
  const state = createStore<FeedState>({ items: new Map(), isLoading: false });
  /** What came over the socket while a page travelled, and is newer than that page's copy. */
  let overtaking: TeamActivityItem[] = [];
  let generation = 0;

  async function loadMore(): Promise<void> {
    const { isLoading, paging } = state.get();
    if (isLoading || paging?.has_more === false) return;
    const asked = generation;
    overtaking = [];
    state.update((feed) => ({ ...feed, isLoading: true, error: undefined }));
    try {
      const { items, ...next } = await loadPage(paging?.next_cursor);
      if (asked !== generation) return;
      const entries = items.map((item) => [keyOf(item), item] as const);
      state.update((feed) => ({ items: new Map([...feed.items, ...entries]), paging: next, isLoading: false }));
      for (const item of overtaking) receive(item);
    } catch (error) {
      if (asked === generation) state.update((feed) => ({ ...feed, isLoading: false, error }));
    }
  }

  /** A new record joins only at the end that is loaded. Paging brings the others. */
  function receive(item: TeamActivityItem): void {
    const { items, paging, isLoading } = state.get();
    if (isLoading) overtaking.push(item);
    if (!paging) return;
    const isLoadedThere =
      !paging.has_more || (direction === 'desc' && [...items.values()].some((other) => compareItems(item, other) >= 0));
    if (!items.has(keyOf(item)) && !isLoadedThere) return;
    state.update((feed) => ({ ...feed, items: new Map(items).set(keyOf(item), item) }));
  }

  function reset(): void {
    generation += 1;
    state.set({ items: new Map(), isLoading: false });
    void loadMore();
  }

  return { get: state.get, subscribe: state.subscribe, loadMore, receive, reset };
}

import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MessageSearchHit } from '../../../../common/records/message.ts';
import { createStore } from '../../../base/react/store.ts';
import { rememberKeyword } from './recent-keywords.ts';

const SEARCH_PAGE_SIZE = 20;

export interface SearchState {
  keyword: string;
  hits: MessageSearchHit[];
  /** The page to ask for next; nothing when there is no more. */
  nextPage?: number;
  loadingPage?: number;
  /** Why the first page could not be read. */
  failure?: { error: unknown };
}

/** One search of all messages. An answer counts only while its request is the latest. */
export function createMessageSearch() {
  const store = createStore<SearchState>({ keyword: '', hits: [] });

  async function load(keyword: string, page: number): Promise<void> {
    // The hits of the previous keyword stay on screen until they are replaced.
    const { hits } = store.get();
    const pending = { keyword, hits, loadingPage: page };
    store.set(pending);
    const earlier = page === 0 ? [] : hits;
    const next = await ipcBridge.database.searchConversationMessages
      .invoke({ keyword, page, page_size: SEARCH_PAGE_SIZE })
      .then(
        ({ items, has_more }): SearchState => ({
          keyword,
          // A message written meanwhile pushes a known hit onto the next page.
          hits: [...new Map([...earlier, ...items].map((hit) => [getHitKey(hit), hit])).values()],
          nextPage: has_more ? page + 1 : undefined,
        }),
        (error): SearchState => {
          console.error('[ConversationSearchPopover] Search failed:', error);
          return page === 0 ? { keyword, hits: [], failure: { error } } : { keyword, hits, nextPage: page };
        },
      );
    if (store.get() === pending) store.set(next);
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    async search(keyword: string): Promise<void> {
      if (!keyword) return store.set({ keyword, hits: [] });
      await load(keyword, 0);
      // Not the letters of a word that an input method is still putting together.
      if (store.get().keyword === keyword && store.get().hits.length > 0) rememberKeyword(keyword);
    },
    async loadMore(): Promise<void> {
      const { keyword, nextPage } = store.get();
      if (nextPage !== undefined) await load(keyword, nextPage);
    },
  };
}

export function getHitKey({ conversation, message_id, message_created_at }: MessageSearchHit): string {
  return `${conversation.id}/${message_id}/${message_created_at}`;
}

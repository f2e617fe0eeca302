import { useEffect, useMemo } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MentionableConversation } from '../../../common/records/conversation.ts';
import { createStore, useStore } from '../../base/react/store.ts';

const SESSION_MENTION_PAGE_SIZE = 20;
const SESSION_MENTION_DEBOUNCE_MS = 180;

interface Search {
  query: string;
  conversationId: string;
  projectId?: string;
}

interface Results {
  items: MentionableConversation[];
  loading: boolean;
  hasFailed?: boolean;
  cursor?: string;
}

const NOTHING: Results = { items: [], loading: false };

/** The conversations that "@@" and a query may stand for. */
export function useSessionMentionSearch({ query, conversationId, projectId, enabled }: Search & { enabled: boolean }) {
  const { results, search, loadMore } = useMemo(() => createSessionMentionSearch(), []);
  useEffect(
    () => (enabled ? search({ query, conversationId, projectId }) : results.set(NOTHING)),
    [results, search, query, conversationId, projectId, enabled],
  );
  const { items, loading, hasFailed = false, cursor } = useStore(results);
  return { items, loading, hasFailed, loadMore, hasMore: cursor !== undefined };
}

export function createSessionMentionSearch(list = ipcBridge.sessionMention.list.invoke) {
  const results = createStore(NOTHING);
  let current: Search | undefined;

  /** `earlier` is what the page is added to, and what stays when it cannot be read. */
  async function loadPage(asked: Search, earlier: Results): Promise<void> {
    const page = await list({
      current_conversation_id: asked.conversationId,
      q: asked.query || undefined,
      project_id: asked.projectId,
      limit: SESSION_MENTION_PAGE_SIZE,
      cursor: earlier.cursor,
      // The next key press or scroll asks again.
    }).catch(() => undefined);
    if (asked !== current) return;
    results.set(
      page
        ? { items: [...earlier.items, ...page.items], loading: false, cursor: page.next_cursor ?? undefined }
        : { ...earlier, loading: false, hasFailed: true },
    );
  }

  /**
   * Until the answer comes, the former items stay in sight as far as they fit: Enter takes the first one, whatever the
   * query says. The result calls the search off.
   */
  function search(asked: Search): () => void {
    current = asked;
    const wanted = asked.query.trim().toLowerCase();
    results.update(({ items }) => ({
      items: items.filter(({ name }) => name.toLowerCase().includes(wanted)),
      loading: true,
    }));
    const timer = setTimeout(() => void loadPage(asked, NOTHING), SESSION_MENTION_DEBOUNCE_MS);
    return () => {
      clearTimeout(timer);
      current = undefined;
    };
  }

  function loadMore(): void {
    const shown = results.get();
    if (!current || shown.loading || shown.cursor === undefined) return;
    results.set({ ...shown, loading: true });
    void loadPage(current, shown);
  }

  return { results, search, loadMore };
}

import { useEffect, useMemo, useState } from 'react';
import { useStore } from '../../../base/react/store.ts';
import { useOpenMessages } from '../../../state/messages/context.ts';
import { fetchAllConversationMessages } from '../../../state/messages/message-pages.ts';
import type { Rows } from '../../../state/messages/rows.ts';
import { type AnchorRailEntry, buildAnchorRailEntries, joinEntries } from './entries.ts';

/** All questions of the conversation, also those of pages that are not loaded. */
export function useAnchorRailEntries(rows: Rows): AnchorRailEntry[] {
  const { conversationId, loader } = useOpenMessages();
  const hasMoreBefore = useStore(loader.paging, (paging) => paging.hasMoreBefore);
  const [fetched, setFetched] = useState<AnchorRailEntry[]>([]);

  useEffect(() => {
    if (!hasMoreBefore) return;
    const fetching = new AbortController();
    fetchAllConversationMessages(conversationId, { contentMode: 'compact', signal: fetching.signal }).then(
      (all) => setFetched(buildAnchorRailEntries(all)),
      () => {
        // The rail still serves with the questions that are loaded.
      },
    );
    return () => fetching.abort();
  }, [conversationId, hasMoreBefore]);

  return useMemo(() => joinEntries(fetched, buildAnchorRailEntries(rows)), [fetched, rows]);
}

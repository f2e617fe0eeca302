import { useEffect, useMemo, useState } from 'react';
import { useStore } from '../../../base/react/store.ts';
import { useOpenMessages } from '../../../state/messages/context.ts';
import { fetchAllConversationMessages } from '../../../state/messages/message-pages.ts';
import type { Rows } from '../../../state/messages/rows.ts';
import { type AnchorRailEntry, buildAnchorRailEntries, joinEntries } from './entries.ts';

const OPENING_MS = 300;

/** All questions of the conversation, also those of pages that are not loaded. */
export function useAnchorRailEntries(rows: Rows): AnchorRailEntry[] {
  const { conversationId, loader } = useOpenMessages();
  const hasMoreBefore = useStore(loader.paging, (paging) => paging.hasMoreBefore);
  const [fetched, setFetched] = useState<AnchorRailEntry[]>([]);

  useEffect(() => {
    if (!hasMoreBefore) return;
    const fetching = new AbortController();
    const options = { contentMode: 'compact', signal: fetching.signal } as const;
    // Thousands of rows, which the messages in view must not wait for.
    const start = setTimeout(() => {
      fetchAllConversationMessages(conversationId, options).then(
        (all) => setFetched(buildAnchorRailEntries(all)),
        () => {
          // The rail still serves with the questions that are loaded.
        },
      );
    }, OPENING_MS);
    return () => {
      clearTimeout(start);
      fetching.abort();
    };
  }, [conversationId, hasMoreBefore]);

  return useMemo(() => joinEntries(fetched, buildAnchorRailEntries(rows)), [fetched, rows]);
}

/*
 * Keeps the unread marks and the folding of the list in step with the conversation that is open,
 * in one effect that runs again when the id or the history changes.
 */
import { useEffect, useRef } from 'react';
import {
  clearCompletionUnread,
  clearManualUnread,
  setActiveConversation,
} from '../../../state/conversations/conversation-marks.ts';
import type { GroupedHistory } from '../grouping.ts';
import { setSectionOpen, setWorkspaceOpen } from './folding.ts';
import { locateConversation } from './rows.ts';

/** The open conversation counts as read. Its section and project are opened, once for each visit. */
export function useFollowOpenConversation(id: string | undefined, history: GroupedHistory): void {
  const revealedId = useRef<string>(undefined);

  useEffect(() => {
    // Another id, or none, ends the visit, so coming back to the same conversation opens its place
    // again.
    if (revealedId.current !== id) revealedId.current = undefined;
    if (!id) return;
    setActiveConversation(id);
    clearCompletionUnread(id);
    clearManualUnread(id);
    // While the history does not hold the id, the ref stays empty and the next history tries
    // again. Once revealed, a section that the user folds stays folded.
    const place = revealedId.current ? undefined : locateConversation(id, history);
    if (place) {
      revealedId.current = id;
      setSectionOpen(place.section, true);
      if (place.group) setWorkspaceOpen(place.group.workspace, true);
    }
    return () => setActiveConversation(null);
  }, [id, history]);
}

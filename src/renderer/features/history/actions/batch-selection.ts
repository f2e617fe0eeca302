/*
 * Keeps which conversations are ticked in batch mode and derives from that the selection the
 * interface shows.
 */
import { useMemo, useState } from 'react';
import type { Conversation } from '../../../../common/records/conversation.ts';

/** The chosen conversations that are still listed; nothing outside batch mode, whose end forgets the choice. */
export function useBatchSelection(batchMode: boolean, conversations: readonly Conversation[]) {
  const [chosenIds, setChosenIds] = useState<ReadonlySet<string>>(new Set());
  // Setting state while drawing makes React draw again at once. The size check ends this after one
  // round.
  if (!batchMode && chosenIds.size > 0) setChosenIds(new Set());

  return useMemo(() => {
    if (!batchMode) return undefined;
    const listedIds = conversations.map(({ id }) => id);
    const selectedIds = new Set(listedIds.filter((id) => chosenIds.has(id)));
    // An empty list does not count as fully selected.
    const allSelected = listedIds.length > 0 && selectedIds.size === listedIds.length;
    return {
      selectedIds,
      allSelected,
      toggle(id: string): void {
        // Starts from the listed selection, so ids that have left the list are dropped for good at
        // the next toggle.
        const next = new Set(selectedIds);
        // `delete` answers false when the id was not there, and then it is added.
        if (!next.delete(id)) next.add(id);
        setChosenIds(next);
      },
      toggleAll: () => setChosenIds(new Set(allSelected ? [] : listedIds)),
    };
  }, [batchMode, conversations, chosenIds]);
}

export type BatchSelection = NonNullable<ReturnType<typeof useBatchSelection>>;

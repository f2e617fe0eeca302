import type { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Confirmation } from '../../../common/records/confirmation.ts';
import type { MessageStore, Rows } from '../../messages/message-store.ts';
import { getErrorMessage } from '../../utils/error-message.ts';
import {
  confirmationToChatMessage,
  getRequestIds,
  hasConfirmationRow,
  removeConfirmationRows,
} from './request-rows.ts';

export interface RequestSource {
  conversation: { confirmation: Pick<typeof ipcBridge.conversation.confirmation, 'list' | 'remove'> };
  realtime: typeof ipcBridge.realtime;
}

/** Keeps one card for each permission or question that the agent waits on, also when its frame or its end was missed. */
export function followOpenRequests(conversation_id: string, store: MessageStore, source: RequestSource): () => void {
  const { list, remove } = source.conversation.confirmation;
  /** Closed since the list was asked for, so the list may still name them. */
  const closedIds = new Set<string>();
  let latestLoad: AbortController | undefined;

  async function restore(): Promise<void> {
    latestLoad?.abort();
    latestLoad = new AbortController();
    const { signal } = latestLoad;
    closedIds.clear();
    // A card that comes while the list is on its way is newer than the list, and stays.
    const shownIds = store.snapshot().flatMap((row) => getRequestIds(row).slice(0, 1));
    try {
      const open = (await list.invoke({ conversation_id })).filter(({ call_id }) => !closedIds.has(call_id));
      if (signal.aborted) return;
      const endedIds = shownIds.filter((id) => !open.some(({ call_id }) => call_id === id));
      store.update((rows) => open.reduce(addCard, endedIds.reduce(removeConfirmationRows, rows)));
    } catch (error) {
      const details = { conversation_id, error: getErrorMessage(error) };
      console.warn('[pending-confirmations] failed to recover pending confirmations', details);
    }
  }

  function addCard(rows: Rows, request: Confirmation): Rows {
    if (hasConfirmationRow(rows, request.call_id)) return rows;
    return [...rows, confirmationToChatMessage(conversation_id, request)];
  }

  const stopRemoving = remove.on((event) => {
    if (event.conversation_id !== conversation_id) return;
    closedIds.add(event.id);
    store.update((rows) => removeConfirmationRows(rows, event.id));
  });
  const stopRestoring = source.realtime.reconnected.on(() => void restore());
  void restore();

  return () => {
    latestLoad?.abort();
    stopRemoving();
    stopRestoring();
  };
}

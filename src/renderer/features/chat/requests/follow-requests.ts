import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Confirmation, ConfirmationRemoved } from '../../../../common/records/confirmation.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import type { MessageStore, Rows } from '../../../state/messages/message-store.ts';
import {
  confirmationToChatMessage,
  getRequestIds,
  hasConfirmationRow,
  removeConfirmationRows,
} from './request-rows.ts';

interface RequestSource {
  list(query: { conversation_id: string }): Promise<Confirmation[]>;
  onRemoved(listener: (event: ConfirmationRemoved) => void): () => void;
  onReconnected(listener: () => void): () => void;
}

const BACKEND: RequestSource = {
  list: ipcBridge.conversation.confirmation.list.invoke,
  onRemoved: ipcBridge.conversation.confirmation.remove.on,
  onReconnected: ipcBridge.realtime.reconnected.on,
};

/** Keeps one card for each permission or question that the agent waits on, also when its frame or its end was missed. */
export function followOpenRequests(conversation_id: string, store: MessageStore, source = BACKEND): () => void {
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
      const open = (await source.list({ conversation_id })).filter(({ call_id }) => !closedIds.has(call_id));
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

  const stopRemoving = source.onRemoved((event) => {
    if (event.conversation_id !== conversation_id) return;
    closedIds.add(event.id);
    store.update((rows) => removeConfirmationRows(rows, event.id));
  });
  const stopRestoring = source.onReconnected(() => void restore());
  void restore();

  return () => {
    latestLoad?.abort();
    stopRemoving();
    stopRestoring();
  };
}

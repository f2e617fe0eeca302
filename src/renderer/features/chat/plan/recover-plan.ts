/*
 * Brings the latest stored plan of a conversation into the message store, at the start and after
 * each reconnect, until the returned function is called.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { normalizeLoadedMessage } from '../../../state/messages/loaded-message.ts';
import type { MessageStore } from '../../../state/messages/message-store.ts';
import { withRecoveredPlan } from './latest-plan.ts';

/** Fetches the plan of a running turn, which may lie before the loaded page, and again after a lost connection. */
export function followLatestPlan(conversation_id: string, store: MessageStore): () => void {
  const following = new AbortController();

  async function recover(): Promise<void> {
    // Taken before the request, so that the merge can tell a plan that changed while the answer
    // was on its way.
    const rowsBefore = store.snapshot();
    try {
      const plan = await ipcBridge.database.getLatestConversationMessageOfType.invoke({
        conversation_id,
        type: 'plan',
      });
      // Aborting does not cancel the request, so a late answer has to be dropped here.
      if (!plan || following.signal.aborted) return;
      // The merge works on the rows of this moment, not on the earlier snapshot, and so keeps what
      // was streamed meanwhile.
      store.update((rows) => withRecoveredPlan(rows, normalizeLoadedMessage(plan), rowsBefore));
    } catch (error) {
      console.warn('[plan] Failed to recover the running plan:', error);
    }
  }

  void recover();
  const stopListening = ipcBridge.realtime.reconnected.on(() => void recover());
  return () => {
    following.abort();
    stopListening();
  };
}

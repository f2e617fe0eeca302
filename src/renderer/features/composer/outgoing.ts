import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { whenComposed } from '../../base/keyboard/composition.ts';
import { nameOrder } from '../../base/transport/name-order.ts';
import { hasArrived } from '../../state/conversations/turn-requests.ts';
import {
  bringBackLeaving,
  type DraftMessage,
  getSendBoxDraft,
  saveDrafts,
  updateSendBoxDraft,
  withoutMessage,
} from './drafts.ts';

/**
 * Sends what a composer holds, or held. The composer is at once free for what comes next: in a text that stood there until
 * the answer, nobody could tell later which words had been sent. The draft keeps the message, with its name, until then.
 */
export async function sendNamed(
  conversationId: string,
  sent: DraftMessage,
  send: (msgId: string) => Promise<boolean>,
): Promise<boolean> {
  const { outgoing } = getSendBoxDraft(conversationId);
  const last = outgoing && { id: outgoing.id, request: JSON.stringify(describe(outgoing)) };
  const { id } = nameOrder(describe(sent), last);
  const message = { ...sent, id };
  updateSendBoxDraft(conversationId, (draft) => ({
    ...withoutMessage(draft, sent),
    leaving: [...(draft.leaving ?? []), message],
    outgoing: undefined,
  }));
  saveDrafts();
  let isSent = false;
  try {
    isSent = await send(id);
    return isSent;
  } finally {
    if (!isSent) await whenComposed();
    const { leaving = [] } = getSendBoxDraft(conversationId);
    // Where it is missing, its writer has signed out, or has taken the text along from a chat that is gone.
    if (leaving.includes(message)) {
      updateSendBoxDraft(conversationId, (draft) =>
        isSent ? { leaving: leaving.filter((one) => one !== message) } : bringBackLeaving(draft, [message]),
      );
      // The Draft box, too, has saved at once what it took.
      saveDrafts();
      // Only the answer may have been lost. The message would run again with what is written behind it.
      if (!isSent) void settleOutgoing(conversationId);
    }
  }
}

/** Takes out of the composer what has arrived without an answer, until the returned function is called. */
export function followOutgoing(conversationId: string): () => void {
  const settle = () => void settleOutgoing(conversationId);
  const stopListening = [
    ipcBridge.realtime.reconnected.on(settle),
    ipcBridge.conversation.userCreated.on(({ conversation_id }) => conversation_id === conversationId && settle()),
  ];
  settle();
  return () => {
    for (const stop of stopListening) stop();
  };
}

async function settleOutgoing(conversationId: string): Promise<void> {
  const { outgoing } = getSendBoxDraft(conversationId);
  if (!outgoing || !(await hasArrived(conversationId, outgoing.id))) return;
  await whenComposed();
  if (getSendBoxDraft(conversationId).outgoing !== outgoing) return;
  updateSendBoxDraft(conversationId, (draft) => ({ ...withoutMessage(draft, outgoing), outgoing: undefined }));
}

function describe({ content, atPath, uploadFile, sessions, quote }: DraftMessage): unknown[] {
  return [content, atPath, uploadFile, sessions, quote];
}

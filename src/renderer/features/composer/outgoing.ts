import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { whenComposed } from '../../base/keyboard/composition.ts';
import { nameOrder } from '../../base/transport/name-order.ts';
import { hasArrived } from '../../state/conversations/turn-requests.ts';
import {
  type DraftMessage,
  getSendBoxDraft,
  removeDraftAttachments,
  removeSentText,
  updateSendBoxDraft,
} from './drafts.ts';

/** The names of the messages that this page has sent and waits for. */
const awaited = new Set<string>();

/**
 * Sends what a composer holds, or held, under a name that stays with the draft until somebody has the message. Only then
 * does it leave the draft.
 */
export async function sendNamed(
  conversationId: string,
  sent: DraftMessage,
  send: (msgId: string) => Promise<boolean>,
): Promise<boolean> {
  const { outgoing } = getSendBoxDraft(conversationId);
  const last = outgoing && { id: outgoing.id, request: JSON.stringify(describe(outgoing)) };
  const { id } = nameOrder(describe(sent), last);
  updateSendBoxDraft(conversationId, () => ({ outgoing: { ...sent, id } }));
  awaited.add(id);
  try {
    const isSent = await send(id);
    if (isSent) await takeSent(conversationId, sent);
    return isSent;
  } finally {
    awaited.delete(id);
  }
}

/** For when somebody has it. What was written and attached since stays. */
async function takeSent(conversationId: string, sent: DraftMessage): Promise<void> {
  updateSendBoxDraft(conversationId, () => ({ outgoing: undefined }));
  await whenComposed();
  removeDraftAttachments(conversationId, sent);
  updateSendBoxDraft(conversationId, ({ content, quote }) => ({
    content: removeSentText(content, sent.content),
    quote: quote === sent.quote ? undefined : quote,
  }));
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
  if (!outgoing || awaited.has(outgoing.id) || !(await hasArrived(conversationId, outgoing.id))) return;
  if (getSendBoxDraft(conversationId).outgoing === outgoing) await takeSent(conversationId, outgoing);
}

function describe({ content, atPath, uploadFile, sessions, quote }: DraftMessage): unknown[] {
  return [content, atPath, uploadFile, sessions, quote];
}

import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { generateId } from '../../base/values/id.ts';
import { hasArrived } from '../../state/conversations/turn-requests.ts';
import {
  getSendBoxDraft,
  removeDraftAttachments,
  removeSentText,
  type SendBoxDraft,
  updateSendBoxDraft,
} from './drafts.ts';

/** The names of the messages that this page has sent and waits for. */
const awaited = new Set<string>();

/**
 * Sends what the composer holds under a name that stays with the draft until somebody has the message. Who sends the
 * same again, because the answer was lost or the page was reloaded before it came, does not give the order twice.
 */
export async function sendNamed(
  conversationId: string,
  content: string,
  send: (msgId: string) => Promise<boolean>,
): Promise<boolean> {
  const { outgoing, ...draft } = getSendBoxDraft(conversationId);
  const sent = { ...draft, content };
  const id = outgoing && isSame(outgoing, sent) ? outgoing.id : generateId(36);
  updateSendBoxDraft(conversationId, () => ({ outgoing: { ...sent, id } }));
  awaited.add(id);
  try {
    const isSent = await send(id);
    if (isSent) updateSendBoxDraft(conversationId, () => ({ outgoing: undefined }));
    return isSent;
  } finally {
    awaited.delete(id);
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
  if (!outgoing || awaited.has(outgoing.id) || !(await hasArrived(conversationId, outgoing.id))) return;
  if (getSendBoxDraft(conversationId).outgoing !== outgoing) return;
  removeDraftAttachments(conversationId, outgoing);
  updateSendBoxDraft(conversationId, ({ content, quote }) => ({
    content: removeSentText(content, outgoing.content),
    quote: quote === outgoing.quote ? undefined : quote,
    outgoing: undefined,
  }));
}

function isSame(...messages: [SendBoxDraft, SendBoxDraft]): boolean {
  const [first, second] = messages.map(({ content, atPath, uploadFile, sessions, quote }) =>
    JSON.stringify([content, atPath, uploadFile, sessions, quote]),
  );
  return first === second;
}

import type { ChatMessage } from '../../../../common/records/message.ts';
import type { ResponseStreamEvent } from '../../../../common/records/stream.ts';
import { withoutThoughts } from '../../../../common/think-blocks.ts';
import type { MessageStore, Rows } from '../../../state/messages/message-store.ts';
import { parseTextContent } from '../../../state/messages/text-content.ts';
import { toChatMessage } from '../../../state/messages/transform.ts';
import { getRequestIds, removeConfirmationRows } from '../requests/request-rows.ts';
import { createThinkingTimer } from './thinking-timer.ts';

/** Makes the function that turns the streamed frames of one conversation into its rows. */
export function createRowWriter(store: MessageStore): (frame: ResponseStreamEvent) => void {
  const timeThinking = createThinkingTimer(store);
  return (frame) => {
    timeThinking(frame);
    const row = toRow(frame);
    if (!row) return;
    // Opening a conversation starts its agent, and the news of that must not take the place of the greeting.
    if (row.type === 'agent_status' && row.content.status !== 'error' && store.snapshot().length === 0) return;
    if (tellsOfAgent(row)) store.update((rows) => withoutOutdatedStatus(rows, row));
    // The list of open requests can be quicker than a request's own frame.
    const [requestId] = row.type === 'permission' ? [] : getRequestIds(row);
    if (requestId) store.update((rows) => removeConfirmationRows(rows, requestId));
    store.addOrUpdateMessage(row);
  };
}

/** A reply in several rows stays as it is, since a block may span them; the text card hides such blocks anyway. */
export function removeThinkBlocks(rows: Rows, msgId: string): Rows {
  const [reply, ...others] = rows.filter((row) => row.type === 'text').filter((row) => row.msg_id === msgId);
  if (!reply || reply.piece || others.length > 0) return rows;
  const text = withoutThoughts(reply.content.content);
  if (text === reply.content.content) return rows;
  return rows.with(rows.indexOf(reply), { ...reply, content: { ...reply.content, content: text.trim() } });
}

function tellsOfAgent({ type, content }: ChatMessage): boolean {
  return type === 'agent_status' || (type === 'tips' && content.type === 'error');
}

/** Only the last news of the agent's connection holds, and an error card tells a failed start better than its strip. */
function withoutOutdatedStatus(rows: Rows, news: ChatMessage): Rows {
  const isOutdated = (row: ChatMessage) =>
    row.type === 'agent_status' &&
    (news.type === 'agent_status' ? row.msg_id !== news.msg_id : row.content.status === 'error');
  return rows.some(isOutdated) ? rows.filter((row) => !isOutdated(row)) : rows;
}

function toRow(frame: ResponseStreamEvent): ChatMessage | undefined {
  if (frame.type === 'thinking' && frame.data.status === 'done') return undefined;
  if (frame.type !== 'teammate_message') return toChatMessage(frame);
  const row = frame.data;
  if (row.conversation_id !== frame.conversation_id) return undefined;
  return row.type === 'text' ? { ...row, content: parseTextContent(row.content) } : row;
}

import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ResponseStreamEvent } from '../../../../common/records/stream.ts';
import { logStreamTerminalObserved, refreshRuntimeView } from '../../../state/conversations/runtime-gate.ts';
import { getRuntimeView } from '../../../state/conversations/runtime-view.ts';
import type { MessageStore } from '../../../state/messages/message-store.ts';
import { createRowWriter, removeThinkBlocks } from './frame-rows.ts';
import { createRequestTracer } from './request-trace.ts';

export function onConversationFrame(id: string, listener: (frame: ResponseStreamEvent) => void): () => void {
  return ipcBridge.conversation.responseStream.on((frame) => {
    if (frame.conversation_id === id) listener(frame);
  });
}

/** Feeds a conversation's streamed turns into its store. */
export function followStream(id: string, type: 'acp' | 'kestrix', store: MessageStore): () => void {
  const writeRow = createRowWriter(store);
  const trace = createRequestTracer();

  return onConversationFrame(id, (frame) => {
    writeRow(frame);
    trace(frame);
    if (frame.type === 'start') noticeForeignTurn(frame);
    if (frame.type === 'finish' || frame.type === 'error') {
      logStreamTerminalObserved(id, frame.turn_id, type, frame.type);
    }
    if (frame.type === 'finish' && type === 'kestrix') {
      store.update((rows) => removeThinkBlocks(rows, frame.msg_id));
      saveTokenUsage(frame);
    }
  });
}

/** Another window or the backend itself has started it; it must be possible to stop it from here all the same. */
function noticeForeignTurn({ conversation_id, turn_id }: ResponseStreamEvent): void {
  const { activeTurnId, localSubmitting } = getRuntimeView(conversation_id);
  if (!localSubmitting && turn_id !== activeTurnId) void refreshRuntimeView(conversation_id);
}

function saveTokenUsage({ conversation_id, data }: ResponseStreamEvent<'finish'>): void {
  if (data?.input_tokens === undefined) return;
  const last_token_usage = { total_tokens: data.input_tokens + (data.output_tokens ?? 0) };
  ipcBridge.conversation.update
    .invoke({ id: conversation_id, updates: { extra: { last_token_usage } }, merge_extra: true })
    // The next turn writes its own count.
    .catch(() => {});
}

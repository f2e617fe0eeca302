/*
 * Connects the events of one conversation to its store and its history loader. User rows and their
 * statuses go straight into the store. Everything else decides whether the newest page must be
 * read again: a hole in a streamed reply, a turn that was not seen from its start, or a lost
 * connection. The returned function removes all listeners.
 */
import type { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { ChatMessage, MessageStatusChange, UserMessageCreated } from '../../../../common/records/message.ts';
import type { MessageStore } from '../message-store.ts';
import type { Rows } from '../rows.ts';
import { mergeStreamMessage } from '../store/merge.ts';
import type { HistoryLoader } from './loader.ts';
import { isSettledStatus } from './reconcile.ts';

type ConversationEvents = 'userCreated' | 'statusChanged' | 'responseStream' | 'turnCompleted';

export interface HistoryEvents {
  conversation: Pick<typeof ipcBridge.conversation, ConversationEvents>;
  realtime: typeof ipcBridge.realtime;
}

/** Loads the newest page, keeps the user's rows current, and loads again whenever frames may have been missed. */
export function followHistory(
  conversationId: string,
  store: MessageStore,
  loader: HistoryLoader,
  { conversation, realtime }: HistoryEvents,
): () => void {
  /** The turn of which every frame has come. */
  let witnessedTurnId: string | undefined;
  let lastGap: string | undefined;

  function closeGap(): void {
    // A row keeps `piece` while text before it is absent. Message `m` with a piece at offset 3
    // gives the key `m:3`.
    const row = store.snapshot().findLast(({ piece }) => piece);
    const gap = row && `${row.msg_id}:${row.piece?.offset}`;
    // The store calls this at each change, so without the remembered key a hole that the backend
    // cannot fill would be asked for endlessly.
    if (!gap || gap === lastGap) return;
    lastGap = gap;
    void loader.loadLatest();
  }

  const removers = [
    conversation.userCreated.on((event) => {
      if (event.conversation_id === conversationId) store.update((rows) => mergeStreamMessage(toUserRow(event), rows));
    }),
    conversation.statusChanged.on((event) => {
      if (event.conversation_id === conversationId) store.update((rows) => withStatus(rows, event));
    }),
    conversation.responseStream.on((frame) => {
      if (frame.conversation_id === conversationId && frame.type === 'start') witnessedTurnId = frame.turn_id;
    }),
    conversation.turnCompleted.on(({ session_id, turn_id }) => {
      if (session_id !== conversationId) return;
      // An unsettled user row also calls for a load, since the event with its final status may
      // have been lost.
      if (turn_id !== witnessedTurnId || store.snapshot().some(isUnsettled)) void loader.loadLatest();
    }),
    realtime.reconnected.on(() => {
      // Frames may have been lost meanwhile, so the running turn no longer counts as complete.
      witnessedTurnId = undefined;
      void loader.loadLatest();
    }),
    store.subscribe(closeGap),
  ];
  // Comes after the listeners, so nothing that happens during the load goes unheard.
  void loader.loadLatest();

  return () => {
    for (const remove of removers) remove();
  };
}

function toUserRow({ content, ...envelope }: UserMessageCreated): ChatMessage<'text'> {
  return { ...envelope, id: envelope.msg_id, type: 'text', content: { content } };
}

function withStatus(rows: Rows, { msg_id, status }: MessageStatusChange): Rows {
  return rows.map((row) => {
    if (!isUserRow(row) || row.msg_id !== msg_id) return row;
    // A late `rezu` must not undo a settled status: after `finish` the row stays as it is.
    return status === 'rezu' && isSettledStatus(row.status) ? row : { ...row, status };
  });
}

function isUserRow(row: ChatMessage): boolean {
  return row.type === 'text' && row.position === 'right';
}

function isUnsettled(row: ChatMessage): boolean {
  return isUserRow(row) && (row.status === 'pending' || row.status === 'rezu');
}

import { useEffect } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { eventBus, subscribeEventBus } from '../events/event-bus.ts';
import { getConversationOrNull } from './conversation-cache.ts';
import { getListedConversation, refreshConversationList, showListChange } from './conversation-list.ts';
import {
  catchUpMarks,
  conversationMarks,
  forgetMarks,
  markRunningTurn,
  markStreamFrame,
  markTurnCompleted,
  unmarkConfirmation,
} from './conversation-marks.ts';

/** For the layout: the list and its marks follow the backend for as long as somebody is signed in. */
export function useConversationListSync(): void {
  useEffect(startConversationListSync, []);
}

export function startConversationListSync(): () => void {
  const { conversation, realtime } = ipcBridge;
  const refresh = () => void refreshConversationList();
  // An archived conversation may stream and yet never be listed, so each turn asks only once.
  const soughtIds = new Set<string>();

  /** Catches up, also at the start, which may follow a session that has ended: turns may have ended unheard since. */
  function catchUpAll(): void {
    refresh();
    void markRunningTurns();
    for (const id of listBusyIds()) {
      catchUp(id).catch((error) => console.error('Failed to read a conversation after reconnecting:', error));
    }
  }

  catchUpAll();
  const subscriptions = [
    subscribeEventBus('chat.history.refresh', refresh),
    conversation.listChanged.on((change) => {
      if (change.action === 'deleted') {
        forgetMarks(change.conversation_id);
        eventBus.emit('conversation.deleted', change.conversation_id);
      }
      if (change.conversation === undefined) refresh();
      else showListChange(change.conversation_id, change.conversation);
    }),
    conversation.confirmation.remove.on(({ conversation_id, id }) => unmarkConfirmation(conversation_id, id)),
    conversation.responseStream.on((frame) => {
      const id = frame.conversation_id;
      if (!id) return;
      if (!getListedConversation(id) && !soughtIds.has(id)) {
        soughtIds.add(id);
        refresh();
      }
      markStreamFrame(frame);
    }),
    conversation.turnCompleted.on((event) => {
      soughtIds.delete(event.session_id);
      markTurnCompleted(event);
    }),
    realtime.reconnected.on(catchUpAll),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

/** A turn that waits for an answer sends nothing more, so no event would tell of it. */
async function markRunningTurns(): Promise<void> {
  try {
    for (const { conversation_id, runtime } of await ipcBridge.conversation.listActive.invoke()) {
      markRunningTurn(conversation_id, runtime);
    }
  } catch (error) {
    console.error('Failed to read the running turns:', error);
  }
}

function listBusyIds(): Set<string> {
  const { generatingConversationIds, waitingConfirmationConversationIds } = conversationMarks.get();
  return new Set([...generatingConversationIds, ...waitingConfirmationConversationIds]);
}

async function catchUp(id: string): Promise<void> {
  const runtime = (await getConversationOrNull(id))?.runtime;
  if (!runtime) forgetMarks(id);
  // Unless the end of the turn has overtaken this answer.
  else if (listBusyIds().has(id)) catchUpMarks(id, runtime.is_processing, runtime.pending_confirmations);
}

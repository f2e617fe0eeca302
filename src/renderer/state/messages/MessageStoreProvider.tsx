import { type PropsWithChildren, useEffect, useLayoutEffect, useMemo } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { type OpenMessages, OpenMessagesContext } from './context.ts';
import { earlyChats } from './early-chat.ts';
import { followHistory } from './history/follow.ts';
import { createHistoryLoader } from './history/loader.ts';
import { fetchMessagePage, type MessagePageOptions } from './message-pages.ts';
import { createMessageStore } from './message-store.ts';

/**
 * Holds the rows and the paging state of one conversation. It loads the history and follows the user's rows itself;
 * the chat inside feeds it the streamed frames, through `toChatMessage` and `useAddOrUpdateMessage`.
 */
export function MessageStoreProvider({ conversation_id, children }: PropsWithChildren<{ conversation_id: string }>) {
  return <OpenMessagesContext value={useMessageLstCache(conversation_id)}>{children}</OpenMessagesContext>;
}

function useMessageLstCache(conversationId: string): OpenMessages {
  const messages = useMemo(() => {
    const store = createMessageStore();
    return { conversationId, store, loader: createHistoryLoader(conversationId, store, fetchPage) };
  }, [conversationId]);
  // Ahead of all other effects: behind the start of the agent, the backend would answer it late.
  useLayoutEffect(() => followHistory(messages.conversationId, messages.store, messages.loader, ipcBridge), [messages]);
  // Behind the effects of the chat inside, which hears everything from here on.
  useEffect(() => {
    if (earlyChats.hasMissedEvents(messages.conversationId)) void messages.loader.loadLatest();
  }, [messages]);
  return messages;
}

function fetchPage(conversationId: string, options: MessagePageOptions) {
  const isNewest = Object.keys(options).length === 0;
  return (isNewest && earlyChats.take(conversationId, 'page')) || fetchMessagePage(conversationId, options);
}

/*
 * Hands a conversation's id, rows and history loader to the views inside its provider;
 * `useOpenMessages` throws elsewhere, so its callers need not handle their absence.
 */
import { createContext, use } from 'react';
import type { HistoryLoader } from './history/loader.ts';
import type { MessageStore } from './message-store.ts';

export interface OpenMessages {
  conversationId: string;
  store: MessageStore;
  loader: HistoryLoader;
}

export const OpenMessagesContext = createContext<OpenMessages | undefined>(undefined);

export function useOpenMessages(): OpenMessages {
  const messages = use(OpenMessagesContext);
  if (!messages) throw new Error('This view belongs inside a MessageStoreProvider');
  return messages;
}

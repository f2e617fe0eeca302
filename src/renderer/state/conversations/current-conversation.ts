import { createStore, useStore } from '../../base/react/store.ts';

const currentId = createStore<string | null>(null);

/** For the conversation page, once it has loaded the conversation that it shows. */
export function setCurrentConversationId(id: string | null | undefined): void {
  currentId.set(id || null);
}

export const getCurrentConversationId = currentId.get;

export function useCurrentConversationId(): string | null {
  return useStore(currentId);
}

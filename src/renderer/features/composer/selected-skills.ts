import { readStoredTexts, writeStored } from '../../base/platform/local-storage.ts';
import { createStore, type Store, useStore } from '../../base/react/store.ts';

const stores = new Map<string, Store<string[]>>();

const storageKey = (conversationId: string) => `conversation-selected-skills/${conversationId}`;

/** The skills that go with every message of a conversation until the person takes them off. */
export function useConversationSelectedSkills(conversationId: string) {
  return {
    selectedSkills: useStore(getStore(conversationId)),
    setSelectedSkills: (names: readonly string[]) => setSelectedSkills(conversationId, names),
  };
}

export function getSelectedSkills(conversationId: string): string[] {
  return getStore(conversationId).get();
}

export function setSelectedSkills(conversationId: string, names: readonly string[]): void {
  const distinct = toDistinctNames(names);
  writeStored(storageKey(conversationId), JSON.stringify(distinct));
  getStore(conversationId).set(distinct);
}

function getStore(conversationId: string): Store<string[]> {
  const store = stores.get(conversationId) ?? createStore(toDistinctNames(readStoredTexts(storageKey(conversationId))));
  stores.set(conversationId, store);
  return store;
}

function toDistinctNames(names: readonly string[]): string[] {
  return [...new Set(names.filter(Boolean))];
}

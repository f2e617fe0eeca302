import { createStore, useStore } from '../../base/react/store.ts';

const currentId = createStore<string | null>(null);

/** For the pages that show a conversation or a team. */
export function setCurrentProjectId(id: string | null | undefined): void {
  currentId.set(id || null);
}

export function getCurrentProjectId(): string | null {
  return currentId.get();
}

export function useCurrentProjectId(): string | null {
  return useStore(currentId);
}

import { createStore, type Store, useStore } from '../../base/react/store.ts';
import type { MessageStore } from './message-store.ts';
import { useMessageStore } from './use-messages.ts';

/**
 * The list drops the rows that are scrolled out of sight, and their `useState` with them. This makes a hook whose
 * state lasts, for each key, as long as the conversation is open: `const useDraft = createKeptState('')`, and in the
 * card `const [draft, setDraft] = useDraft(requestId)`.
 */
export function createKeptState<State>(initial: State) {
  const conversations = new WeakMap<MessageStore, Map<string, Store<State>>>();

  return function useKeptState(key: string) {
    const owner = useMessageStore();
    const states = conversations.get(owner) ?? new Map<string, Store<State>>();
    const state = states.get(key) ?? createStore(initial);
    conversations.set(owner, states.set(key, state));
    return [useStore(state), state.set, state.update] as const;
  };
}

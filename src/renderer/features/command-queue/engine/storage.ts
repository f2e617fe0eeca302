import { isRecord } from '../../../../common/values.ts';
import { getTabStorage } from '../../../base/platform/written-store.ts';
import { type CommandQueueState, moveQueuedCommand, normalizeCommandQueueState } from '../queue-state.ts';

export type QueueStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

export interface StoredQueue extends CommandQueueState {
  /** The item on its way to the backend. It stays among the items until it was taken, so a reload cannot lose it. */
  inFlightId?: string;
}

const KEY_PREFIX = 'conversation-command-queue/';
const RUN_KEY = 'orvel.queues-taken-over';
const storageKey = (conversationId: string) => KEY_PREFIX + conversationId;

export function listStoredQueueIds(storage: Storage): string[] {
  return Object.keys(storage).flatMap((key) => (key.startsWith(KEY_PREFIX) ? key.slice(KEY_PREFIX.length) : []));
}

/** What a restart or a closed tab has left waits for the person, since much may have changed meanwhile. */
export function openQueueStorage(): Storage {
  const storage = getTabStorage();
  if (sessionStorage.getItem(RUN_KEY)) return storage;
  sessionStorage.setItem(RUN_KEY, '1');
  for (const id of listStoredQueueIds(storage)) {
    const state = readCommandQueueState(storage, id);
    if (state) persistCommandQueueState(storage, id, { ...state, mode: 'manual' });
  }
  return storage;
}

/** Nobody knows whether an item that was in flight arrived, so it waits at the head until the person decides. */
export function readCommandQueueState(storage: QueueStorage, conversationId: string): CommandQueueState | undefined {
  try {
    const text = storage.getItem(storageKey(conversationId));
    if (text === null) return undefined;
    const stored: unknown = JSON.parse(text);
    const state = normalizeCommandQueueState(stored);
    const inFlight = isRecord(stored) && state.items.find(({ id }) => id === stored.inFlightId);
    if (!inFlight) return state;
    return { ...state, items: moveQueuedCommand(state.items, inFlight.id, state.items[0]?.id), isPaused: true };
  } catch (error) {
    console.warn('[conversation-command-queue] Failed to read persisted queue state:', error);
    return undefined;
  }
}

export function persistCommandQueueState(storage: QueueStorage, conversationId: string, state: StoredQueue): void {
  const isDefault = state.items.length === 0 && state.mode === 'manual';
  try {
    if (isDefault) storage.removeItem(storageKey(conversationId));
    else storage.setItem(storageKey(conversationId), JSON.stringify(state));
  } catch (error) {
    const action = isDefault ? 'remove persisted' : 'persist';
    console.warn(`[conversation-command-queue] Failed to ${action} queue state:`, error);
  }
}

import { use } from 'react';
import { useStore } from '../../base/react/store.ts';
import { OpenMessagesContext } from './context.ts';
import { createMessageStore, type MessageStore, type Rows } from './message-store.ts';

/** For views that are also shown outside a conversation, such as the composer. */
const emptyStore = createMessageStore();

export function useMessageStore(): MessageStore {
  return use(OpenMessagesContext)?.store ?? emptyStore;
}

/** Redraws only when the selected value changes: pick a row or a plain value, never a new list. */
export function useMessageSelector<Part>(select: (rows: Rows) => Part): Part {
  return useStore(useMessageStore(), ({ rows }) => select(rows));
}

/** @public Redraws with every piece of a streaming reply. */
export const useMessages = () => useMessageHistory(false);

/** With `excludeTail`, the rows without the streaming reply, so that its pieces cause no redraw. */
export function useMessageHistory(excludeTail: boolean): Rows {
  return useStore(useMessageStore(), ({ rows, history }) => (excludeTail ? history : rows));
}

export function useStreamingTailMessage() {
  return useStore(useMessageStore(), ({ tail }) => tail);
}

/** @public For a card that changes rows other than its own. */
export const useMessageUpdater = () => useMessageStore().update;

/** For reading the rows in an event handler, without a redraw when they change. */
export const useMessageSnapshotGetter = () => useMessageStore().snapshot;

export const useAddOrUpdateMessage = () => useMessageStore().addOrUpdateMessage;

import type { ChatMessage } from '../../../common/records/message.ts';
import { createStore, type ReadableStore } from '../../base/react/store.ts';
import { haveSameElements, type Rows } from './rows.ts';
import { appendMessage, mergeStreamMessage } from './store/merge.ts';
import { onNextStreamFrame } from './stream-frames.ts';

export type { Rows };

export interface MessageViews {
  rows: Rows;
  /** The rows without a reply at their end. Stays the same list while only that reply grows. */
  history: Rows;
  /** That reply as it began: it stays the same row while its text grows, so read the text from `rows`. */
  tail: ChatMessage<'text'> | undefined;
}

export interface MessageStore extends ReadableStore<MessageViews> {
  snapshot(): Rows;
  /** Changes the rows at once. Queued rows go in first, so that changes happen in the order of their calls. */
  update(change: Rows | ((rows: Rows) => Rows)): void;
  /** Queues a row for the next animation frame, where it is merged, or with `add` appended as it is. */
  addOrUpdateMessage(message: ChatMessage | undefined, add?: boolean): void;
}

/** The rows of one open conversation. */
export function createMessageStore(
  initialRows: Rows = [],
  onNextFrame: (run: () => void) => void = onNextStreamFrame,
): MessageStore {
  const views = createStore(toViews(initialRows));
  const queue: { message: ChatMessage; add: boolean }[] = [];

  function update(change: Rows | ((rows: Rows) => Rows)): void {
    const before = views.get();
    const merged = queue
      .splice(0)
      .reduce((rows, { message, add }) => (add ? appendMessage : mergeStreamMessage)(message, rows), before.rows);
    const rows = typeof change === 'function' ? change(merged) : change;
    if (rows !== before.rows) views.set(toViews(rows, before));
  }

  return {
    get: views.get,
    subscribe: views.subscribe,
    snapshot: () => views.get().rows,
    update,
    addOrUpdateMessage(message, add = false) {
      if (message && queue.push({ message, add }) === 1) onNextFrame(() => update((rows) => rows));
    },
  };
}

function toViews(rows: Rows, before?: MessageViews): MessageViews {
  const last = rows.at(-1);
  const tail = last?.type === 'text' && last.position === 'left' ? last : undefined;
  const history = tail ? rows.slice(0, -1) : rows;
  return {
    rows,
    history: before && haveSameElements(before.history, history) ? before.history : history,
    tail: isSameReply(before?.tail, tail) ? before?.tail : tail,
  };
}

function isSameReply(a: ChatMessage | undefined, b: ChatMessage | undefined): boolean {
  return (['id', 'backend_turn_id', 'created_at', 'hidden'] as const).every((field) => a?.[field] === b?.[field]);
}

import type { ChatMessage, MessagePage } from '../../../../common/records/message.ts';
import { createStore, type ReadableStore } from '../../../base/react/store.ts';
import { normalizeLoadedMessage } from '../loaded-message.ts';
import { FULL_HISTORY_PAGE_SIZE, type MessagePageOptions } from '../message-pages.ts';
import type { MessageStore } from '../message-store.ts';
import { mergeLoadedMessages } from './reconcile.ts';

export interface MessagePagingState {
  /** The first page is on its way. */
  isLoading: boolean;
  /** Why not even the first page could be had. */
  loadError?: unknown;
  oldestCursor?: string;
  hasMoreBefore: boolean;
}

export interface HistoryLoader {
  paging: ReadableStore<MessagePagingState>;
  /** Loads the newest page; on later calls also all that lies between it and the one loaded before. */
  loadLatest(): Promise<void>;
  loadPrevious(): Promise<void>;
  /** Loads the rows from around a message up to those already held. Gives the message's row. */
  loadAround(messageId: string): Promise<ChatMessage | undefined>;
}

/** Keeps the loaded rows one unbroken stretch that ends with the newest. Failures are logged and change nothing. */
export function createHistoryLoader(
  conversationId: string,
  store: MessageStore,
  fetchPage: (conversationId: string, options: MessagePageOptions) => Promise<MessagePage>,
): HistoryLoader {
  const paging = createStore<MessagePagingState>({ isLoading: true, hasMoreBefore: false });
  /** The ends of the stretch. The store cannot tell them: it also holds rows that were streamed or restored. */
  let stretch: { oldest?: ChatMessage; newest?: ChatMessage } | undefined;
  let lastLoad: Promise<unknown> | undefined;

  /** One at a time, since each load starts from the stretch that the one before has left. */
  function enqueue<Result>(failureText: string, load: () => Promise<Result>): Promise<Result | undefined> {
    const result = (lastLoad ? lastLoad.then(load) : load()).catch((error: unknown) => {
      console.error(failureText, error);
      if (!stretch) paging.update((state) => ({ ...state, isLoading: false, loadError: error }));
      return undefined;
    });
    lastLoad = result;
    return result;
  }

  function accept(rows: ChatMessage[], oldestPage?: MessagePage): void {
    store.update((live) => mergeLoadedMessages(conversationId, rows.map(normalizeLoadedMessage), live));
    if (!oldestPage) return;
    stretch = { newest: stretch?.newest ?? rows.at(-1), oldest: oldestPage.items[0] ?? stretch?.oldest };
    const oldestCursor = oldestPage.oldest_cursor ?? paging.get().oldestCursor;
    paging.set({ isLoading: false, oldestCursor, hasMoreBefore: oldestPage.has_more_before });
  }

  async function loadLatest(): Promise<void> {
    let page = await fetchPage(conversationId, {});
    const rows = [...page.items];
    while (stretch && page.has_more_before && page.oldest_cursor && !holds(page, stretch.newest)) {
      page = await fetchPage(conversationId, { before: page.oldest_cursor, limit: FULL_HISTORY_PAGE_SIZE });
      rows.unshift(...page.items);
    }
    accept(rows, reachesFurtherBack(page) ? page : undefined);
    stretch = { ...stretch, newest: rows.at(-1) };
  }

  async function loadPrevious(before: string | undefined): Promise<void> {
    const { oldestCursor, hasMoreBefore } = paging.get();
    if (!before || before !== oldestCursor || !hasMoreBefore) return;
    const page = await fetchPage(conversationId, { before });
    accept(page.items, page);
  }

  async function loadAround(anchorMessageId: string): Promise<ChatMessage | undefined> {
    const around = await fetchPage(conversationId, { anchorMessageId });
    const rows = [...around.items];
    const isOlder = reachesFurtherBack(around);
    let page = around;
    while (isOlder && page.has_more_after && page.newest_cursor && !holds(page, stretch?.oldest)) {
      page = await fetchPage(conversationId, { after: page.newest_cursor, limit: FULL_HISTORY_PAGE_SIZE });
      rows.push(...page.items);
    }
    accept(rows, isOlder ? around : undefined);
    return around.items.find(({ id }) => id === anchorMessageId);
  }

  function reachesFurtherBack({ items: [first] }: MessagePage): boolean {
    return !stretch?.oldest || (first !== undefined && first.created_at <= stretch.oldest.created_at);
  }

  return {
    paging,
    loadLatest: () => enqueue('[useMessageLstCache] Failed to load messages from database:', loadLatest),
    loadPrevious() {
      const { oldestCursor } = paging.get();
      return enqueue('[useLoadPreviousMessagePage] Failed to load previous messages:', () =>
        loadPrevious(oldestCursor),
      );
    },
    loadAround: (messageId) =>
      enqueue('[useLoadAnchorMessageWindow] Failed to load anchor messages:', () => loadAround(messageId)),
  };
}

function holds(page: MessagePage, row: ChatMessage | undefined): boolean {
  return page.items.some(({ id }) => id === row?.id);
}

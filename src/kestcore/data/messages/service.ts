import { setImmediate } from 'node:timers/promises';
import type { Database } from '../../base/database/database.ts';
import { ApiError } from '../../base/errors.ts';
import { END, type PageQuery, type RowPage, readPage } from './paging.ts';
import { type MessageRow, textOf } from './row.ts';
import { createSearchIndex, previewAround } from './search-index.ts';
import { createMessageStore, type PlacedRow } from './store.ts';

export type { MessageRow };
export { textOf };

export type MessageChange = Partial<Pick<MessageRow, 'content' | 'status' | 'hidden' | 'backend_turn_id'>>;

/** Rows keep the order in which they were inserted. Every write outlives a crash of ours when the call returns. */
export interface MessageService {
  /**
   * The time for a conversation's next row or artifact. Windows order both by it, so it rises with each row, also after
   * the machine's clock has been set back.
   */
  timeOfNext(conversationId: string): number;
  insert(row: MessageRow): void;
  /** A given `content` replaces the whole content, appended pieces included. */
  update(conversationId: string, id: string, change: MessageChange): void;
  /** Adds to `content.content` of a text or thinking row, at a cost that does not grow with the row. */
  append(conversationId: string, id: string, piece: string): void;
  /** Joins appended pieces to their rows and indexes them. Call it when a turn ends; reads do it by themselves. */
  settle(conversationId: string): void;
  /** By row id, else the last row with that `msg_id`. */
  find(conversationId: string, id: string): MessageRow | undefined;
  /** As `find`, but throws NOT_FOUND. */
  get(conversationId: string, id: string): MessageRow;
  /** The newest row, or the newest of one type. */
  latest(conversationId: string, type?: string): MessageRow | undefined;
  /** What the conversation began with; empty before its first message. */
  firstText(conversationId: string): string;
  listTurn(conversationId: string, turnId: string): MessageRow[];
  /** The newest `limit` rows of one type, oldest first: "text" gives a transcript. */
  listOfType(conversationId: string, type: string, limit: number): MessageRow[];
  page(conversationId: string, query: PageQuery): RowPage;
  /** Whether a visible text of any conversation names it. */
  isNamed(name: string): boolean;
  /** Visible texts of all conversations that hold the keyword in any case, the last stored first. */
  search(keyword: string, offset: number, limit: number): { row: MessageRow; preview: string }[];
  /** Copies the rows up to and including `lastId`. They keep their ids. Other calls are let in between. */
  copyHistory(fromId: string, toId: string, lastId: string): Promise<void>;
  /** Deletes all rows, and gives the paths of all files that were sent along. Other calls are let in between. */
  clear(conversationId: string): Promise<string[]>;
}

/** Opens the list of files at the end of a message, one in each line. */
export const FILES_MARKER = '[[KEST_FILES]]';
const ROWS_COPIED_AT_ONCE = 50;
const ROWS_DELETED_AT_ONCE = 500;

export function createMessageService(database: Database): MessageService {
  const store = createMessageStore(database);
  const index = createSearchIndex(database);
  let clearings = 0;

  function insert(row: MessageRow): void {
    database.transaction(() => index.add(store.insert(row), row));
  }

  function rewrite(seq: number, change: MessageChange): void {
    database.transaction(() => {
      const stored = store.at(seq)?.row;
      if (!stored) return;
      const pieces = store.takePieces(seq);
      const grown = pieces === '' ? stored.content : { ...stored.content, content: textOf(stored) + pieces };
      const row = { ...stored, ...change, content: change.content ?? grown };
      store.replace({ seq, row });
      if (row.content !== stored.content || row.hidden !== stored.hidden) index.replace(seq, row);
    });
  }

  /**
   * Puts growing replies into their rows, also those that a killed backend left behind: a start needs no repair step.
   */
  function settle(conversationId?: string): void {
    for (const { seq, conversation_id } of store.listGrowing()) {
      if (conversationId === undefined || conversationId === conversation_id) rewrite(seq, {});
    }
  }

  function requireSeq(conversationId: string, id: string): number {
    return store.findSeq(conversationId, id) ?? noSuchMessage();
  }

  function find(conversationId: string, id: string): MessageRow | undefined {
    settle(conversationId);
    const seq = store.findSeq(conversationId, id);
    return seq === undefined ? undefined : store.at(seq)?.row;
  }

  function read(conversationId: string, select: () => PlacedRow[]): MessageRow[] {
    settle(conversationId);
    return select().map(({ row }) => row);
  }

  return {
    timeOfNext: (conversationId) => Math.max(Date.now(), store.newestTime(conversationId) + 1),
    insert,
    settle,
    find,
    get: (conversationId, id) => find(conversationId, id) ?? noSuchMessage(),
    update: (conversationId, id, change) => rewrite(requireSeq(conversationId, id), change),

    append(conversationId, id, piece) {
      if (!store.addPiece(conversationId, id, piece)) noSuchMessage();
    },

    latest: (conversationId, type) =>
      read(conversationId, () =>
        type === undefined ? store.before(conversationId, END, 1, 'full') : store.newestOfType(conversationId, type, 1),
      )[0],
    firstText(conversationId) {
      const first = store.firstOfType(conversationId, 'text');
      return first ? textOf(first.row) : '';
    },
    listTurn: (conversationId, turnId) => read(conversationId, () => store.ofTurn(conversationId, turnId)),
    listOfType: (conversationId, type, limit) =>
      read(conversationId, () => store.newestOfType(conversationId, type, limit)),

    page(conversationId, query) {
      if (!store.hasConversation(conversationId)) throw new ApiError('NOT_FOUND', 'There is no such conversation');
      settle(conversationId);
      return readPage(store, conversationId, query);
    },

    isNamed: (name) => index.find(name, 0, 1).length > 0,

    search(keyword, offset, limit) {
      settle();
      return index.find(keyword, offset, limit).flatMap((seq) => {
        const row = store.at(seq)?.row;
        return row ? [{ row, preview: previewAround(row, keyword) }] : [];
      });
    },

    async copyHistory(fromId, toId, lastId) {
      settle(fromId);
      const lastSeq = requireSeq(fromId, lastId);
      for (let doneSeq = 0; ; await setImmediate()) {
        const rows = store.after(fromId, doneSeq, ROWS_COPIED_AT_ONCE, 'full').filter(({ seq }) => seq <= lastSeq);
        // None is left when the original has been deleted meanwhile.
        doneSeq = rows.at(-1)?.seq ?? noSuchMessage();
        // One transaction and none inside it: the index writes itself out at the end of each.
        database.transaction(() => {
          for (const { row } of rows) index.add(store.insert({ ...row, conversation_id: toId }), row);
        });
        if (doneSeq === lastSeq) return;
      }
    },

    async clear(conversationId) {
      if (clearings === 0) index.setTidying(false);
      clearings += 1;
      try {
        const attached: string[] = [];
        for (;;) {
          const sent = store.listSomeSent(conversationId, ROWS_DELETED_AT_ONCE, FILES_MARKER);
          attached.push(...sent.flatMap(({ row }) => readAttached(textOf(row))));
          if (store.removeSome(conversationId, ROWS_DELETED_AT_ONCE) === 0) return attached;
          await setImmediate();
        }
      } finally {
        clearings -= 1;
        if (clearings === 0) index.setTidying(true);
      }
    },
  };
}

function readAttached(text: string): string[] {
  return text.slice(text.lastIndexOf(FILES_MARKER)).split('\n').slice(1);
}

function noSuchMessage(): never {
  throw new ApiError('NOT_FOUND', 'There is no such message');
}

import { ApiError } from '../../base/errors.ts';
import type { MessageRow } from './row.ts';
import type { ContentMode, MessageStore, PlacedRow } from './store.ts';

/** A cursor is the place of a row. It stays good whatever is added later. */
export interface PageQuery {
  limit: number;
  before?: number;
  after?: number;
  anchor_message_id?: string;
  content_mode: ContentMode;
}

export interface RowPage {
  items: MessageRow[];
  oldest_cursor: string | null;
  newest_cursor: string | null;
  has_more_before: boolean;
  has_more_after: boolean;
}

export const END = Number.MAX_SAFE_INTEGER;

export function readPage(store: MessageStore, conversationId: string, query: PageQuery): RowPage {
  const { rows, gap } = selectRows(store, conversationId, query);
  const oldest = rows[0]?.seq;
  const newest = rows.at(-1)?.seq;
  return {
    items: rows.map(({ row }) => row),
    oldest_cursor: oldest?.toString() ?? null,
    newest_cursor: newest?.toString() ?? null,
    has_more_before: store.hasBefore(conversationId, oldest ?? gap),
    has_more_after: store.hasAfter(conversationId, newest ?? gap - 1),
  };
}

/** `gap` is the place before which the page lies when it is empty. */
function selectRows(store: MessageStore, conversationId: string, query: PageQuery): { rows: PlacedRow[]; gap: number } {
  const { limit, before = END, after, anchor_message_id: anchorId, content_mode: mode } = query;
  if (after !== undefined) return { rows: store.after(conversationId, after, limit, mode), gap: after + 1 };
  if (anchorId === undefined) return { rows: store.before(conversationId, before, limit, mode), gap: before };

  const anchor = store.findSeq(conversationId, anchorId);
  if (anchor === undefined) throw new ApiError('NOT_FOUND', 'There is no such message');
  const later = store.after(conversationId, anchor - 1, limit, mode);
  // The anchor stands in the middle, unless one side has too few rows to fill its half.
  const earlier = store.before(conversationId, anchor, Math.max(Math.floor(limit / 2), limit - later.length), mode);
  return { rows: [...earlier, ...later].slice(0, limit), gap: anchor };
}

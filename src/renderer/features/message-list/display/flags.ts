import {
  type DisplayFlags,
  type DisplayItem,
  isFromUser,
  isMessageItem,
  isOutputEntry,
} from '../../../state/messages/display-item.ts';
import type { Rows } from '../../../state/messages/rows.ts';
import { isActivityFoldable, isFilled } from './fold.ts';

interface Conversation {
  items: readonly DisplayItem[];
  rows: Rows;
  isProcessing: boolean;
  /** The reply that is growing, whose text in `rows` may be out of date. */
  streamingId?: string;
}

/** Looks through the conversation once, and gives the function that tells an item's flags. */
export function deriveDisplayFlags(conversation: Conversation): (item: DisplayItem) => DisplayFlags {
  const { items, rows, isProcessing, streamingId } = conversation;
  const places = numberTurns(rows);
  const turnOf = (rowId = '') => places.get(rowId)?.turn;
  const resultTurns = new Set(items.map((item) => turnOf(resultRowId(item, streamingId))));
  resultTurns.delete(undefined);
  const turnTextsById = computeCopyRows(items, isProcessing);
  const lastMessage = isProcessing
    ? undefined
    : items.findLast((item) => isMessageItem(item) && item.type !== 'agent_status');
  const lastActivity = isProcessing && items.findLast((item) => item.type === 'tool_summary' || isFromUser(item));

  return (item) => ({
    showCopyRow: item.type !== 'text' || item.position !== 'left' || turnTextsById.has(item.id),
    isLastMessage: item === lastMessage,
    isStreaming: item.id === streamingId,
    hasForkAnchor: places.get(item.id)?.hasForkAnchor ?? false,
    turnTexts: turnTextsById.get(item.id),
    running: item.type === 'tool_summary' && item === lastActivity,
    hasResult: item.type === 'tool_summary' && item.sourceMessageIds.some((id) => resultTurns.has(turnOf(id))),
  });
}

/** Nothing has come of the user's last message yet. */
export function isAwaitingReply(items: readonly DisplayItem[]): boolean {
  const last = items.findLast(({ type }) => type !== 'agent_status' && type !== 'tips');
  return last !== undefined && isFromUser(last);
}

/** Streamed rows have no turn id, so turns are told apart by the user's rows too. */
function numberTurns(rows: Rows) {
  const places = new Map<string, { turn: number; hasForkAnchor: boolean }>();
  let turn = 0;
  let turnId: string | undefined;
  let hasForkAnchor = false;
  for (const { id, position, backend_turn_id, isTurnless } of rows) {
    if (position === 'right') turnId = undefined;
    if (position === 'right' || (backend_turn_id && turnId && backend_turn_id !== turnId)) turn += 1;
    turnId = backend_turn_id ?? turnId;
    hasForkAnchor ||= !isTurnless;
    places.set(id, { turn, hasForkAnchor });
  }
  return places;
}

/** For an answer or a deliverable, a row of the turn whose result it is. */
function resultRowId(item: DisplayItem, streamingId: string | undefined): string | undefined {
  if (isOutputEntry(item)) return item.anchorMessageId;
  if (item.type !== 'text' || !isActivityFoldable(item)) return undefined;
  return item.id === streamingId || isFilled(item.content.content) ? item.id : undefined;
}

/** The texts of each finished turn, under the id of the last of them. */
function computeCopyRows(items: readonly DisplayItem[], isProcessing: boolean): Map<string, string[]> {
  const turnTextsById = new Map<string, string[]>();
  let texts: string[] = [];
  let lastId: string | undefined;
  for (const item of items) {
    if (isFromUser(item)) {
      if (lastId) turnTextsById.set(lastId, texts);
      texts = [];
      lastId = undefined;
    } else if (item.type === 'text') {
      lastId = item.id;
      if (isFilled(item.content.content)) texts.push(item.content.content);
    }
  }
  if (lastId && !isProcessing) turnTextsById.set(lastId, texts);
  return turnTextsById;
}

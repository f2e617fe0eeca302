import {
  type DisplayFlags,
  type DisplayItem,
  isFromUser,
  isMessageItem,
  isOutputEntry,
} from '../../../state/messages/display-item.ts';
import { type Rows, turnIdOf } from '../../../state/messages/rows.ts';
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
  const firstTurn = rows.findIndex(({ isTurnless }) => !isTurnless);
  const anchors = firstTurn < 0 ? [] : rows.slice(firstTurn);
  // Agents copy whole turns: a fork that ends with a mail would know the answer to it.
  const forkAnchorIds = new Set(anchors.filter((row) => !isMail(row)).map(({ id }) => id));
  const turnTextsById = computeCopyRows(items, isProcessing);
  const lastMessage = isProcessing
    ? undefined
    : items.findLast((item) => isMessageItem(item) && item.type !== 'agent_status');
  const workedAt = items.findLastIndex((item) => item.type === 'tool_summary' || isFromUser(item) || isMail(item));
  const worked = isProcessing && items[workedAt]?.type === 'tool_summary' ? items[workedAt] : undefined;
  // What the agent said before it went on working was no answer yet.
  const isAnswered = items.slice(workedAt + 1).some((item) => isResult(item, streamingId));

  return (item) => ({
    showCopyRow: item.type !== 'text' || item.position !== 'left' || isMail(item) || turnTextsById.has(item.id),
    isLastMessage: item === lastMessage,
    isStreaming: item.id === streamingId,
    hasForkAnchor: forkAnchorIds.has(item.id),
    turnTexts: turnTextsById.get(item.id),
    running: item === worked,
    hasResult: item === worked && isAnswered,
  });
}

/** Nothing has come of the user's last message yet. */
export function isAwaitingReply(items: readonly DisplayItem[]): boolean {
  const last = items.findLast(({ type }) => type !== 'agent_status' && type !== 'tips');
  return last !== undefined && isFromUser(last);
}

function isResult(item: DisplayItem, streamingId: string | undefined): boolean {
  if (isOutputEntry(item)) return item.anchorMessageId !== undefined;
  if (item.type !== 'text' || !isActivityFoldable(item)) return false;
  return item.id === streamingId || isFilled(item.content.content);
}

/** A teammate wrote it to the agent, or it is a notice of their team. */
function isMail(item: DisplayItem): boolean {
  return item.type === 'text' && item.position === 'left' && item.content.teammateMessage === true;
}

/** The texts of each finished turn, under the id of the last of them. */
function computeCopyRows(items: readonly DisplayItem[], isProcessing: boolean): Map<string, string[]> {
  const turnTextsById = new Map<string, string[]>();
  let texts: string[] = [];
  let lastId: string | undefined;
  let turnId: string | undefined;

  function endTurn(): void {
    if (lastId) turnTextsById.set(lastId, texts);
    texts = [];
    lastId = undefined;
  }

  for (const item of items) {
    if (isFromUser(item) || isMail(item)) endTurn();
    else if (item.type === 'text') {
      const ownTurnId = turnIdOf(item) ?? turnId;
      if (turnId && ownTurnId !== turnId) endTurn();
      turnId = ownTurnId;
      lastId = item.id;
      if (isFilled(item.content.content)) texts.push(item.content.content);
    }
  }
  if (!isProcessing) endTurn();
  return turnTextsById;
}

import type { ChatMessage } from '../../../../common/records/message.ts';
import { type DisplayItem, isFromUser, type ToolSummaryItem } from '../../../state/messages/display-item.ts';
import { turnIdOf } from '../../../state/messages/rows.ts';

const MICROCOMPACT_TIP_PATTERN = /^Microcompact:\s*cleared\s+\d+\s+tool results\b/i;

/** What is said between tool calls is shorter, unless it is an answer. */
const MAX_REMARK_LENGTH = 400;

type Foldable = ToolSummaryItem | ChatMessage<'text' | 'tips'>;

/** What the assistant remarked before and between its tool calls goes into their group; an answer stays a row. */
export function foldActivityRuns(items: readonly DisplayItem[], isProcessing: boolean): DisplayItem[] {
  const answers = findAnswers(items, isProcessing);
  const folded: DisplayItem[] = [];
  let run: Foldable[] = [];
  let runTurnId: string | undefined;

  function closeRun(): void {
    if (run.length > 0) folded.push(...foldRun(run));
    run = [];
    runTurnId = undefined;
  }

  for (const item of items) {
    if (isActivityFoldable(item) && !answers.has(item)) {
      const turnId = findTurnId(item);
      if (turnId && runTurnId && turnId !== runTurnId) closeRun();
      runTurnId = turnId ?? runTurnId;
      run.push(item);
    } else {
      closeRun();
      folded.push(item);
    }
  }
  closeRun();
  return folded;
}

/** The last words of each finished turn, whatever the agent did after them, and all that is too long for a remark. */
function findAnswers(items: readonly DisplayItem[], isProcessing: boolean): Set<DisplayItem> {
  const answers = new Set<DisplayItem>();
  let turnId: string | undefined;
  // The running turn has yet to say its last words.
  let isAnswered = isProcessing;
  for (const item of items.toReversed()) {
    const ownTurnId = (isActivityFoldable(item) && findTurnId(item)) || turnId;
    if (isFromUser(item) || (turnId && ownTurnId !== turnId)) isAnswered = false;
    turnId = ownTurnId;
    if (item.type === 'text' && !isFromUser(item) && isFilled(item.content.content)) {
      if (!isAnswered || item.content.content.length > MAX_REMARK_LENGTH) answers.add(item);
      isAnswered = true;
    }
  }
  return answers;
}

export function isActivityFoldable(item: DisplayItem): item is Foldable {
  switch (item.type) {
    case 'tool_summary':
      return true;
    case 'text': {
      const { teammateMessage, senderName, senderConversationId, cronMeta } = item.content;
      const isRelayed = Boolean(teammateMessage || senderName || senderConversationId || cronMeta);
      return item.position === 'left' && item.status !== 'error' && !isRelayed;
    }
    case 'tips': {
      const { type, error, content } = item.content;
      return (type === 'info' || type === 'success') && !error && MICROCOMPACT_TIP_PATTERN.test(content);
    }
    default:
      return false;
  }
}

export function toToolSummary(first: ChatMessage, others: ChatMessage[]): ToolSummaryItem {
  const messages = [first, ...others];
  const sourceMessageIds = messages.map(({ id }) => id);
  return {
    type: 'tool_summary',
    id: `tool-summary-${first.id}`,
    messages,
    sourceMessageIds,
    created_at: first.created_at,
  };
}

export function isFilled(text: string): boolean {
  return /\S/.test(text);
}

function foldRun(run: Foldable[]): DisplayItem[] {
  let end = run.findLastIndex(({ type }) => type === 'tool_summary') + 1;
  while (end > 0 && run[end]?.type === 'tips') end += 1;
  if (end <= 1) return run;
  const [first, ...others] = run.slice(0, end).flatMap(membersOf);
  return first ? [toToolSummary(first, others), ...run.slice(end)] : run;
}

function findTurnId(item: Foldable): string | undefined {
  return membersOf(item).map(turnIdOf).find(Boolean);
}

function membersOf(item: Foldable): ChatMessage[] {
  return item.type === 'tool_summary' ? item.messages : [item];
}

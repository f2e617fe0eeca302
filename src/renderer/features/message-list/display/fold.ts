import type { ChatMessage } from '../../../../common/records/message.ts';
import type { DisplayItem, ToolSummaryItem } from '../../../state/messages/display-item.ts';

const MICROCOMPACT_TIP_PATTERN = /^Microcompact:\s*cleared\s+\d+\s+tool results\b/i;

type Foldable = ToolSummaryItem | ChatMessage<'text' | 'tips'>;

/** What the assistant said before and between its tool calls goes into their group; the answer stays a row. */
export function foldActivityRuns(items: readonly DisplayItem[]): DisplayItem[] {
  const folded: DisplayItem[] = [];
  let run: Foldable[] = [];
  let runTurnId: string | undefined;

  function closeRun(): void {
    if (run.length > 0) folded.push(...foldRun(run));
    run = [];
    runTurnId = undefined;
  }

  for (const item of items) {
    if (isActivityFoldable(item)) {
      const turnId = membersOf(item).find((row) => row.backend_turn_id)?.backend_turn_id;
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

function foldRun(run: Foldable[]): DisplayItem[] {
  let end = run.findLastIndex(({ type }) => type === 'tool_summary') + 1;
  while (end > 0 && run[end]?.type === 'tips') end += 1;
  if (end <= 1) return run;
  const [first, ...others] = run.slice(0, end).flatMap(membersOf);
  return first ? [toToolSummary(first, others), ...run.slice(end)] : run;
}

function membersOf(item: Foldable): ChatMessage[] {
  return item.type === 'tool_summary' ? item.messages : [item];
}

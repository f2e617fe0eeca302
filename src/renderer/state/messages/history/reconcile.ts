import type { ChatMessage, TextMessageStatus } from '../../../../common/records/message.ts';
import { byCreation, hasCallEnded, type Rows } from '../rows.ts';
import { type GrowingRow, placePiece, withoutPiece } from '../store/pieces.ts';
import { mergeAcpToolCallContent } from '../tool-result.ts';

/** Brings loaded rows together with those the store holds, in the order in which they were made. */
export function mergeLoadedMessages(conversationId: string, page: Rows, live: Rows): Rows {
  const loaded = page.filter((row) => row.conversation_id === conversationId);
  const findCopy = indexMessages(loaded);
  const versions = new Map<ChatMessage, ChatMessage[]>();
  const before: ChatMessage[] = [];
  const after: ChatMessage[] = [];
  for (const row of live) {
    const copy = findCopy(row);
    if (copy) versions.set(copy, [...(versions.get(copy) ?? []), row]);
    else (versions.size === 0 ? before : after).push(row);
  }
  const merged = loaded.flatMap((copy) => versions.get(copy)?.map((row) => reconcile(row, copy)) ?? copy);
  // Many rows share a millisecond, so the order that goes into the stable sort counts too.
  const rows = versions.size === 0 ? [...merged, ...before] : [...before, ...merged, ...after];
  return dedupeSupersededTips(rows.sort(byCreation));
}

export function isSettledStatus(status: TextMessageStatus | undefined): boolean {
  return status === 'finish' || status === 'error';
}

/** Finds the row that stands for the same message: by its id, or for a streamed row by its kind and message id. */
function indexMessages(rows: Rows): (row: ChatMessage) => ChatMessage | undefined {
  const byId = new Map(rows.map((row) => [row.id, row]));
  const byKey = new Map(rows.map((row) => [messageIdentityKey(row), row]));
  return (row) => byId.get(row.id) ?? (row.backend_turn_id ? undefined : byKey.get(messageIdentityKey(row)));
}

function messageIdentityKey(row: ChatMessage): string {
  return row.msg_id ? `${row.type}:${row.msg_id}` : `id:${row.id}`;
}

/** The stored time counts: a window that joined late dates a row by the first frame that it saw of it. */
function reconcile(live: ChatMessage, loaded: ChatMessage): ChatMessage {
  const row = reconcileLoadedMessage(live, loaded);
  return row.created_at === loaded.created_at ? row : { ...row, created_at: loaded.created_at };
}

/** Frames can have been missed, and others can have come since the page was read: the row that got further wins. */
function reconcileLoadedMessage(live: ChatMessage, loaded: ChatMessage): ChatMessage {
  if (live.type === 'text' && loaded.type === 'text') return reconcileText(live, loaded);
  if (hasEnded(loaded) && !hasEnded(live)) return { ...loaded, id: live.id };
  if (live.type === 'thinking' && loaded.type === 'thinking' && isLonger(loaded, live)) {
    const content = { ...live.content, content: loaded.content.content };
    return placePiece({ ...withoutPiece(live), content }, live.piece);
  }
  // An update carries only what changed; the title came with the first one.
  if (live.type === 'acp_tool_call' && loaded.type === 'acp_tool_call' && !live.content.update.title) {
    return { ...live, content: mergeAcpToolCallContent(loaded.content, live.content) };
  }
  return live;
}

function reconcileText(live: ChatMessage<'text'>, loaded: ChatMessage<'text'>): ChatMessage<'text'> {
  const isLoadedBetter =
    live.content.replace === loaded.content.replace ? isLonger(loaded, live) : loaded.content.replace;
  const chosen = isLoadedBetter ? placePiece(loaded, live.piece) : live;
  if (live.position !== 'right' || loaded.position !== 'right') return chosen;
  const statuses = [live.status, loaded.status];
  const status = statuses.find(isSettledStatus) ?? (statuses.includes('rezu') ? 'rezu' : chosen.status);
  return status === chosen.status ? chosen : { ...chosen, status };
}

function isLonger(a: GrowingRow, b: GrowingRow): boolean {
  return a.content.content.length > b.content.content.length;
}

function hasEnded(row: ChatMessage): boolean {
  switch (row.type) {
    case 'thinking':
      return row.content.status === 'done';
    case 'tool_call':
      return hasCallEnded(row.content.status);
    case 'acp_tool_call':
      return hasCallEnded(row.content.update.status);
    case 'tool_group':
      return row.content.every(({ status }) => hasCallEnded(status));
    case 'acp_terminal_output':
      return Boolean(row.content.exit_status);
    default:
      return false;
  }
}

/** The first of the tips with one key keeps its place and shows the last one's content. */
function dedupeSupersededTips(rows: Rows): Rows {
  const keyed = rows.filter((row) => row.type === 'tips').filter((row) => row.content.supersedes_key);
  const groups = Map.groupBy(keyed, (row) => row.content.supersedes_key);
  return rows.flatMap((row): ChatMessage | ChatMessage[] => {
    const tips = row.type === 'tips' ? groups.get(row.content.supersedes_key) : undefined;
    const [first, last] = [tips?.[0], tips?.at(-1)];
    if (!first || !last || first === last) return row;
    return row === first ? { ...first, content: last.content } : [];
  });
}

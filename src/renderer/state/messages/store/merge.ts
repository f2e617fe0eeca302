/*
 * Folds streamed rows into an immutable list. A row is matched to an earlier one by the key of its
 * kind, such as a call id or a message id; the match is replaced in a copy of the list, and
 * without a match the row goes to the end. Tool groups take a path of their own, because one such
 * row can touch several groups and still add another. In the helpers undefined means that no place
 * was found, while an unchanged list means that the row is dealt with and must not be appended.
 */
import type { ChatMessage, ChatMessageKind } from '../../../../common/records/message.ts';
import { withoutAbsent } from '../../../../common/values.ts';
import { hasCallEnded, isKind, type Rows } from '../rows.ts';
import { mergeTextContent } from '../text-content.ts';
import { mergeAcpToolCallContent, stripToolCallImagePayload } from '../tool-result.ts';
import { placePiece, startRow } from './pieces.ts';

/** Folds one streamed row into the list. Gives the same list when the row changes nothing. */
export function mergeStreamMessage(row: ChatMessage, rows: Rows): Rows {
  if (isToolCallWithoutCallId(row)) return rows;
  if (row.type === 'tool_group') return mergeToolGroup(row, rows);
  return mergeIntoKnownRow(row, rows) ?? appendMessage(row, rows);
}

/** Adds a row at the end, whatever the list holds. */
export function appendMessage(row: ChatMessage, rows: Rows): Rows {
  if (isToolCallWithoutCallId(row)) return rows;
  // The first row of a call never passes through the merging of contents, so its image has to be
  // cut here.
  if (row.type === 'acp_tool_call') return [...rows, { ...row, content: stripToolCallImagePayload(row.content) }];
  return [...rows, row.type === 'text' || row.type === 'thinking' ? startRow(row) : row];
}

function mergeIntoKnownRow(row: ChatMessage, rows: Rows): Rows | undefined {
  if (row.type === 'tool_call') return mergeToolCall(row, rows);
  if (row.type === 'text' && row.msg_id) return mergeText(row, rows);
  if (row.type === 'thinking' && row.msg_id) return mergeThinking(row, rows);
  if (row.type === 'tips' && row.content.supersedes_key) {
    const key = row.content.supersedes_key;
    const first = rows.find((old) => old.type === 'tips' && old.content.supersedes_key === key);
    // The new row's fields win, its id included, but it takes over the place of the old one in the
    // list.
    return first && replace(rows, first, { ...first, ...row });
  }
  if (row.type === 'acp_terminal_output' && row.content.terminal_id) {
    const old = findLast(rows, row.type, ({ content }) => content.terminal_id === row.content.terminal_id);
    // Only the content is taken over, so the row keeps its id and its time of creation.
    return old && replace(rows, old, { ...old, content: row.content });
  }
  if (row.type === 'acp_tool_call' && row.content.update?.tool_call_id) {
    const callId = row.content.update.tool_call_id;
    const old = findLast(rows, row.type, ({ content }) => content.update?.tool_call_id === callId);
    // Fields that the later update leaves out keep their earlier values.
    return old && replace(rows, old, { ...old, content: mergeAcpToolCallContent(old.content, row.content) });
  }
  if (row.type === 'permission' && row.content.call_id) {
    const old = findLast(rows, row.type, ({ content }) => content.call_id === row.content.call_id);
    return old && replace(rows, old, { ...old, ...row });
  }
  if (row.type === 'plan' && row.msg_id) {
    const old = findSameMessage(rows, row);
    return old && replace(rows, old, { ...old, content: row.content });
  }
  // Only a row of its own kind: an error or a question that carries the reply's id must not wipe the reply.
  const old = row.msg_id ? findSameMessage(rows, row) : rows.at(-1);
  // Without a message id only the last row can match, and only if it has none either.
  return old?.type === row.type && old.msg_id === row.msg_id ? replace(rows, old, { ...old, ...row }) : undefined;
}

function mergeText(row: ChatMessage<'text'>, rows: Rows): Rows | undefined {
  const old = findSameMessage<'text'>(rows, row);
  if (!old) return undefined;
  // These arrive whole, and may be announced twice.
  if (row.position === 'right' || row.content.teammateMessage) return rows;
  // The offset tells where the piece belongs, so the row need not be the last. With "Hello" shown,
  // a piece "lo wo" at offset 3 overlaps by 2 and gives "Hello wo".
  if (row.piece) return replace(rows, old, placePiece(old, row.piece));
  // Without an offset, text can only continue at the end of the list. Once another row follows,
  // the piece begins a new row.
  if (old !== rows.at(-1)) return undefined;
  return replace(rows, old, { ...old, content: mergeTextContent(old.content, row.content) });
}

function mergeThinking(row: ChatMessage<'thinking'>, rows: Rows): Rows | undefined {
  const old = findSameMessage<'thinking'>(rows, row);
  if (!old) return undefined;
  const { content: text, status, duration } = row.content;
  const subject = row.content.subject || old.content.subject;
  const change = (fields: Partial<typeof old.content>) => {
    const content = withoutAbsent({ ...old.content, subject, ...fields });
    return replace(rows, old, placePiece({ ...old, content }, row.piece));
  };
  // The end settles the thinking wherever its row stands. Text that comes along counts only if it
  // has an offset.
  if (status === 'done') return change({ status, duration });
  if (row.piece) return change({});
  // As with text, a piece without an offset continues only the last row.
  return old === rows.at(-1) ? change({ content: old.content.content + text }) : undefined;
}

function mergeToolCall(row: ChatMessage<'tool_call'>, rows: Rows): Rows | undefined {
  const { conversation_id, msg_id, content } = row;
  const old = findLast(rows, row.type, (other) => other.content.call_id === content.call_id);
  // Spread over the old content, so a frame that brings just a status does not erase the rest of
  // the call.
  if (old) return replace(rows, old, { ...old, content: { ...old.content, ...content } });
  // An ended call that the list does not know lacks its beginning. The row is still appended by
  // the caller, so its outcome is shown.
  if (rows.length > 0 && hasCallEnded(content.status)) {
    console.warn('[tool-call] terminal frame found no card to settle; appending a new one', {
      conversation_id,
      msg_id,
      call_id: content.call_id,
      status: content.status,
      indexed_call_ids: rows.filter(({ type }) => type === 'tool_call').length,
      list_len: rows.length,
    });
  }
  return undefined;
}

/** Known items change in the groups that hold them; the others form one new group. */
function mergeToolGroup(row: ChatMessage<'tool_group'>, rows: Rows): Rows {
  if (row.content.length === 0) return rows;
  // If a row names the same call twice, the later item wins.
  const unplaced = new Map(row.content.map((item) => [item.call_id, item]));
  const updated = rows.map((old) => {
    if (old.type !== 'tool_group' || !old.content.some(({ call_id }) => unplaced.has(call_id))) return old;
    const content = old.content.map((item) => {
      const changes = unplaced.get(item.call_id);
      // Taken out once placed, so what remains is new. If a group holds a and b and the row brings
      // b and c, b changes in its group and c alone forms the new one.
      unplaced.delete(item.call_id);
      return changes ? { ...item, ...changes } : item;
    });
    return { ...old, content };
  });
  return unplaced.size === 0 ? updated : [...updated, { ...row, content: [...unplaced.values()] }];
}

/**
 * Two unrelated calls without an id would be taken for the same one, so such a row never enters
 * the list.
 */
function isToolCallWithoutCallId(row: ChatMessage): boolean {
  if (row.type !== 'tool_call' || row.content.call_id) return false;
  const { conversation_id, msg_id, content } = row;
  const details = { conversation_id, msg_id, name: content.name, status: content.status };
  console.warn('[tool-call] dropped tool_call without call_id', details);
  return true;
}

/** What a frame changes is nearly always among the last rows, so a search from the end is cheaper than an index. */
function findLast<Kind extends ChatMessageKind>(rows: Rows, kind: Kind, matches: (row: ChatMessage<Kind>) => boolean) {
  return rows.findLast((row): row is ChatMessage & ChatMessage<Kind> => isKind(row, kind) && matches(row));
}

function findSameMessage<Kind extends ChatMessageKind>(rows: Rows, row: { type: Kind; msg_id?: string }) {
  return findLast(rows, row.type, ({ msg_id }) => msg_id === row.msg_id);
}

function replace(rows: Rows, old: ChatMessage, next: ChatMessage): Rows {
  // The same list tells the store that there is nothing to announce. `old` must come from this
  // very list: for a stranger `lastIndexOf` gives -1, which `with` takes as the last row.
  return old === next ? rows : rows.with(rows.lastIndexOf(old), next);
}

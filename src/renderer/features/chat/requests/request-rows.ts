/*
 * Links the backend's requests to the rows that show them. Finding and removing both rely on
 * getRequestIds, which knows where each type of row keeps its ids.
 */
import type { Confirmation } from '../../../../common/records/confirmation.ts';
import type { ChatMessage } from '../../../../common/records/message.ts';
import type { Rows } from '../../../state/messages/message-store.ts';

/** The ids under which the backend knows the request that a row shows; none for any other row. */
export function getRequestIds(row: ChatMessage): string[] {
  switch (row.type) {
    case 'permission':
      // The call_id comes first, and followOpenRequests relies on that when it takes only the
      // first id to compare with the list.
      return [row.content.call_id, row.content.id].filter((id) => id !== undefined);
    case 'acp_permission':
      return [row.content.tool_call.tool_call_id];
    case 'ask':
      return [row.content.request_id];
    default:
      return [];
  }
}

export function hasConfirmationRow(rows: Rows, callId: string): boolean {
  return rows.some((row) => getRequestIds(row).includes(callId));
}

export function removeConfirmationRows(rows: Rows, id: string): Rows {
  // Without a match the same array is returned, so callers can see that nothing changed.
  return hasConfirmationRow(rows, id) ? rows.filter((row) => !getRequestIds(row).includes(id)) : rows;
}

export function confirmationToChatMessage(conversation_id: string, confirmation: Confirmation): ChatMessage {
  // Derived from the confirmation, so the same request gets the same row id whenever it is listed.
  const id = `confirmation:${confirmation.id}`;
  const { call_id, questions, created_at = Date.now() } = confirmation;
  const envelope = { id, msg_id: id, conversation_id, position: 'left', created_at } as const;
  // Questions that are missing or empty make a permission card. An ask row keeps the call_id as
  // its request_id, by which it is found again.
  return questions?.length
    ? { ...envelope, type: 'ask', content: { session_id: conversation_id, request_id: call_id, questions } }
    : { ...envelope, type: 'permission', content: confirmation };
}

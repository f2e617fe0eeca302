import { randomUUID } from 'node:crypto';
import type { ChatMessage, TextMessageContent } from '../../../common/records/message.ts';
import { TEAM_SYSTEM_SENDER, type TeamNotice } from '../../../common/records/team.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { MessageService } from '../../data/messages/service.ts';

interface RowParts {
  messages: Pick<MessageService, 'insert' | 'timeOfNext'>;
  broadcast: Broadcast;
}

/** Puts what another member wrote into a member's chat. */
export function showTeammateRow(
  { messages, broadcast }: RowParts,
  place: { conversation_id: string; backend_turn_id?: string },
  content: TextMessageContent,
): void {
  const id = randomUUID();
  const row = {
    ...place,
    created_at: messages.timeOfNext(place.conversation_id),
    id,
    msg_id: id,
    type: 'text',
    position: 'left',
    status: 'finish',
    content: { ...content, teammateMessage: true },
  } satisfies ChatMessage;
  messages.insert(row);
  broadcast('message.stream', {
    conversation_id: row.conversation_id,
    msg_id: id,
    type: 'teammate_message',
    data: row,
  });
}

/** Windows word it in the user's language. */
export function showNotice(parts: RowParts, conversation_id: string, notice: TeamNotice): void {
  const content = { content: JSON.stringify(notice), senderName: TEAM_SYSTEM_SENDER };
  showTeammateRow(parts, { conversation_id }, content);
}

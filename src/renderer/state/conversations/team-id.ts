import type { ConversationExtra } from '../../../common/records/conversation.ts';

/** The team that a conversation belongs to. */
export function getTeamIdFromExtra(extra: ConversationExtra | undefined): string | undefined {
  return [extra?.team_id, extra?.teamId].find((id) => typeof id === 'string' && id.trim());
}

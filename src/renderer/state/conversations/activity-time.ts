import type { Conversation } from '../../../common/records/conversation.ts';

export function getConversationActivityTime({ modified_at, created_at }: Conversation): number {
  return modified_at || created_at || 0;
}

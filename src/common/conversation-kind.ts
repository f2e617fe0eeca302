import type { ConversationType } from './records/conversation.ts';

/** Every kind without a live agent, also one that this version does not know: its history can still be read. */
export function isLegacyConversationType(type: ConversationType): boolean {
  return type !== 'acp' && type !== 'antigravity' && type !== 'kestrix';
}

import { mutate } from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { Conversation } from '../../../common/records/conversation.ts';

/** Under this key every view keeps a conversation in the data cache. */
export function conversationCacheKey(id: string): string {
  return `conversation/${id}`;
}

/** Null when the conversation is gone; every other failure is thrown. */
export async function getConversationOrNull(id: string): Promise<Conversation | null> {
  try {
    return await ipcBridge.conversation.get.invoke({ id });
  } catch (error) {
    if (isBackendHttpError(error) && error.status === 404 && error.code === 'NOT_FOUND') return null;
    throw error;
  }
}

export async function refreshConversationCache(id: string): Promise<void> {
  const conversation = await getConversationOrNull(id);
  if (conversation) await mutate(conversationCacheKey(id), conversation, { revalidate: false });
}

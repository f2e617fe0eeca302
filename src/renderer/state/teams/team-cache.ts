import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { conversationCacheKey, getConversationOrNull } from '../conversations/conversation-cache.ts';

export const teamCacheKey = (id: string) => `team/${id}`;

export function useTeam(id: string | undefined) {
  return useSWR(id && teamCacheKey(id), () => (id ? ipcBridge.team.get.invoke({ id }) : null));
}

/** Every view of a member reads it here, so it is fetched once for the whole page. */
export function useMemberConversation(id: string | undefined) {
  const load = () => (id ? getConversationOrNull(id) : null);
  return useSWR(id && conversationCacheKey(id), load, { revalidateOnFocus: false }).data;
}

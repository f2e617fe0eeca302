import { useEffect } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { conversationCacheKey, getConversationOrNull } from '../conversations/conversation-cache.ts';
import { onTeamEvent, stopTogether } from './team-events.ts';

export const teamCacheKey = (id: string) => `team/${id}`;

/** The backend announces every change of members, and every new request, as a change of the list. */
export function useTeam(id: string | undefined) {
  const answer = useSWR(id && teamCacheKey(id), () => (id ? ipcBridge.team.get.invoke({ id }) : null), {
    // Nobody has heard of what changed while the team was not shown, however short that was.
    dedupingInterval: 0,
  });
  const { mutate } = answer;
  useEffect(() => {
    if (!id) return undefined;
    const refresh = () => void mutate();
    const { listChanged, sessionChanged, removed } = ipcBridge.team;
    return stopTogether([
      ...[listChanged, sessionChanged, removed].map((emitter) => onTeamEvent(id, emitter, refresh)),
      ipcBridge.realtime.reconnected.on(refresh),
    ]);
  }, [id, mutate]);
  return answer;
}

/** Every view of a member reads it here, so it is fetched once for the whole page. */
export function useMemberConversation(id: string | undefined) {
  const load = () => (id ? getConversationOrNull(id) : null);
  return useSWR(id && conversationCacheKey(id), load, { revalidateOnFocus: false }).data;
}

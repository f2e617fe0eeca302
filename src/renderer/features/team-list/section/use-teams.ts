import { useEffect, useEffectEvent } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Team } from '../../../../common/records/team.ts';
import { authStore } from '../../../base/auth/session.ts';
import { useStore } from '../../../base/react/store.ts';
import { getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { pruneTeamLocalStorage } from '../../../state/teams/storage.ts';
import { stopTogether } from '../../../state/teams/team-events.ts';

const NO_TEAMS: Team[] = [];

/** The user's teams. Each read brings the numbers of their waiting requests too, so those are never counted here. */
export function useTeams() {
  const user_id = useStore(authStore, ({ user }) => String(user?.id ?? 'system_default_user'));
  const load = () => ipcBridge.team.list.invoke({ user_id });
  const { data, mutate } = useSWR(`teams/${user_id}`, load, { revalidateOnFocus: false });

  const noteAnswer = useEffectEvent((conversationId: string) => {
    const slots = data?.flatMap(({ assistants }) => assistants);
    if (slots?.some(({ conversation_id }) => conversation_id === conversationId)) void mutate();
  });
  useEffect(() => {
    const { listChanged, created, removed, renamed } = ipcBridge.team;
    const refresh = () => void mutate();
    return stopTogether([
      ...[listChanged, created, removed, renamed].map((emitter) => emitter.on(refresh)),
      ipcBridge.realtime.reconnected.on(refresh),
      ipcBridge.conversation.confirmation.remove.on(({ conversation_id }) => noteAnswer(conversation_id)),
    ]);
  }, [mutate]);

  useEffect(() => {
    if (data) pruneTeamLocalStorage(data.map(({ id }) => id));
  }, [data]);

  async function removeTeam(id: string): Promise<void> {
    const { removeTeamWithCronJobs } = await import('../../../state/teams/removal.ts');
    await removeTeamWithCronJobs({
      team: data?.find((team) => team.id === id) ?? { id, assistants: [] },
      getConversation: getConversationOrNull,
      removeCronJob: (job_id) => ipcBridge.cron.removeJob.invoke({ job_id }),
      removeTeam: (team) => ipcBridge.team.remove.invoke(team),
    });
    await mutate();
  }

  return { teams: data ?? NO_TEAMS, mutate, removeTeam };
}

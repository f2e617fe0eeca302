import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { normalizeTeamAgentStatus } from '../../../../common/api/team-mappers.ts';
import type { Team, TeamMemberDraft, TeamSlot, TeamSlotStatus } from '../../../../common/records/team.ts';
import { dialog, toast } from '../../../base/kit/index.ts';
import { makeOnce } from '../../../base/transport/make-once.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { conversationCacheKey, getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { removeTeamSlotWithCronJob } from '../../../state/teams/removal.ts';
import { teamCacheKey } from '../../../state/teams/team-cache.ts';
import { onTeamEvent, stopTogether } from '../../../state/teams/team-events.ts';
import type { TeamWarmup } from './use-warmup.ts';

const addMemberOnce = makeOnce({
  create: ipcBridge.team.addAgent.invoke,
  async find(id, { team_id }: { team_id: string; assistant: TeamMemberDraft }) {
    const team = await ipcBridge.team.get.invoke({ id: team_id });
    return team?.assistants.find(({ slot_id }) => slot_id === id) ?? null;
  },
});

export type TeamMembership = ReturnType<typeof useTeamMembership>;

/** Keeps the records of the members' conversations fresh, and changes who is in the team. */
export function useTeamMembership(team: Team, { phase, runtimeStatus }: TeamWarmup) {
  const { t } = useTranslation();
  const team_id = team.id;
  const [statuses, setStatuses] = useState<Readonly<Record<string, TeamSlotStatus>>>({});
  const mutateTeam = () => mutate(teamCacheKey(team_id));
  const statusOf = (slot: TeamSlot) => statuses[slot.slot_id] ?? slot.status;
  const isMember = useEffectEvent((id: string) =>
    team.assistants.some(({ conversation_id }) => conversation_id === id),
  );

  useEffect(() => {
    return stopTogether([
      onTeamEvent(team_id, ipcBridge.team.agentStatusChanged, ({ slot_id, status }) =>
        setStatuses((all) => ({ ...all, [slot_id]: normalizeTeamAgentStatus(status) })),
      ),
      ipcBridge.conversation.confirmation.remove.on(
        ({ conversation_id }) => isMember(conversation_id) && void mutate(teamCacheKey(team_id)),
      ),
      ipcBridge.conversation.listChanged.on(({ conversation_id: id, action }) => {
        if (action !== 'deleted' && isMember(id)) void mutate(conversationCacheKey(id));
      }),
      ipcBridge.realtime.reconnected.on(() => setStatuses({})),
    ]);
  }, [team_id]);

  async function remove(slot_id: string): Promise<void> {
    await removeTeamSlotWithCronJob({
      team,
      slot_id,
      getConversation: getConversationOrNull,
      removeCronJob: (job_id) => ipcBridge.cron.removeJob.invoke({ job_id }),
      removeAgent: (slot) => ipcBridge.team.removeAgent.invoke(slot),
    });
    await mutateTeam();
  }

  return {
    statusOf,

    async addAssistant(assistant: TeamMemberDraft): Promise<TeamSlot> {
      const slot = await addMemberOnce({ team_id, assistant });
      await mutateTeam();
      return slot;
    },

    async renameAssistant(slot_id: string, new_name: string): Promise<void> {
      await ipcBridge.team.renameAgent.invoke({ team_id, slot_id, new_name });
      await mutateTeam();
    },

    removeAssistant(slot: TeamSlot): void {
      const isStarting = team.assistants.some(({ slot_id }) => runtimeStatus[slot_id]?.status === 'pending');
      if (phase === 'warming' || isStarting) return;
      dialog.confirm({
        title: t('team.removeAgent.confirmTitle'),
        content: [
          t(statusOf(slot) === 'active' ? 'team.removeAgent.confirmContentActive' : 'team.removeAgent.confirmContent'),
          t('team.removeAgent.chatKept'),
        ].join(' '),
        okButtonProps: { danger: true },
        onOk: () =>
          remove(slot.slot_id).then(
            () => toast.success(t('conversation.history.archiveSuccess')),
            (error: unknown) => toast.error(getErrorMessage(error)),
          ),
      });
    },

    async renameTeam(name: string): Promise<boolean> {
      try {
        await ipcBridge.team.renameTeam.invoke({ id: team_id, name });
        await mutateTeam();
        return true;
      } catch (error) {
        console.error('Failed to rename team:', error);
        return false;
      }
    },
  };
}

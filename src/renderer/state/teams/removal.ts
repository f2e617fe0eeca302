import type { Conversation } from '../../../common/records/conversation.ts';
import type { Team, TeamSlot } from '../../../common/records/team.ts';
import { getCronJobIdFromExtra } from '../schedules/jobs.ts';

type Slot = Pick<TeamSlot, 'slot_id' | 'conversation_id'>;

interface Removal {
  team: Pick<Team, 'id'> & { assistants: Slot[] };
  getConversation(id: string): Promise<Pick<Conversation, 'extra'> | null>;
  removeCronJob(jobId: string): Promise<unknown>;
}

/** The member stays when its scheduled task cannot be removed, so that no task is left without an owner. */
export async function removeTeamSlotWithCronJob(
  removal: Removal & { slot_id: string; removeAgent(slot: { team_id: string; slot_id: string }): Promise<unknown> },
): Promise<void> {
  const { team, slot_id } = removal;
  await removeCronJobs(
    team.assistants.filter((slot) => slot.slot_id === slot_id),
    removal,
  );
  await removal.removeAgent({ team_id: team.id, slot_id });
}

export async function removeTeamWithCronJobs(
  removal: Removal & { removeTeam(team: { id: string }): Promise<unknown> },
): Promise<void> {
  await removeCronJobs(removal.team.assistants, removal);
  await removal.removeTeam({ id: removal.team.id });
}

async function removeCronJobs(slots: Slot[], { getConversation, removeCronJob }: Removal): Promise<void> {
  const jobIds = new Set<string>();
  for (const { conversation_id } of slots) {
    const jobId = conversation_id && getCronJobIdFromExtra((await getConversation(conversation_id))?.extra);
    if (jobId) jobIds.add(jobId);
  }
  for (const jobId of jobIds) await removeCronJob(jobId);
}

import { useEffect, useEffectEvent } from 'react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import type { CronJob } from '../../../common/records/cron.ts';
import { i18n } from '../../base/language/i18n.ts';
import { eventBus } from '../events/event-bus.ts';
import { buildDatedName } from './wording.ts';

const { conversation, cron } = ipcBridge;
const NONE: Conversation[] = [];
const SETTLE_MS = 200;

/** The conversations that the runs of a task have used, the last one first. */
export function useCronJobConversations(cron_job_id: string) {
  const { data, isLoading, mutate } = useSWR(['cron-conversations', cron_job_id], () => listRuns(cron_job_id), {
    onError: (error) => console.error('[useCronJobConversations] Failed to fetch conversations:', error),
    dedupingInterval: 0,
  });

  const isRun = useEffectEvent((id: string) => data?.some((run) => run.id === id));

  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    // All runs of a month may be deleted at once, and each of them is told: one look after the last is enough.
    function refetch(): void {
      clearTimeout(timer);
      timer = setTimeout(mutate, SETTLE_MS);
    }
    const refetchFor = (id: string) => id === cron_job_id && refetch();
    const removers = [
      cron.onJobUpdated.on(({ id }) => refetchFor(id)),
      cron.onJobExecuted.on(({ job_id }) => refetchFor(job_id)),
      cron.onJobRemoved.on(({ job_id }) => job_id === cron_job_id && mutate(NONE, { revalidate: false })),
      conversation.listChanged.on(({ conversation_id, action }) => {
        if (action !== 'updated' || isRun(conversation_id)) refetch();
      }),
    ];
    return () => {
      clearTimeout(timer);
      for (const remove of removers) remove();
    };
  }, [cron_job_id, mutate]);

  return { conversations: data ?? NONE, isLoading, refetch: () => mutate() };
}

/** Writes the date in a run's name as this window's language does, which the backend may not know. */
export async function renameCronRunConversation(job: CronJob): Promise<void> {
  if (job.target.execution_mode !== 'new_conversation' || !job.state.last_run_at_ms) return;
  try {
    // Not the one that was active last: an earlier run may still be working.
    const [newest] = await listRuns(job.id);
    if (newest) await nameAfterTask(newest, job);
  } catch (error) {
    console.error('[useCronJobsMap] Failed to rename cron run conversation:', error);
  }
}

export async function nameAfterTask(run: Conversation, job: Pick<CronJob, 'name'>): Promise<Conversation> {
  const name = buildDatedName(job.name, run.created_at, i18n.language);
  if (name === run.name) return run;
  await conversation.update.invoke({ id: run.id, updates: { name } });
  eventBus.emit('chat.history.refresh');
  return { ...run, name };
}

async function listRuns(cron_job_id: string): Promise<Conversation[]> {
  return (await conversation.listByCronJob.invoke({ cron_job_id })) ?? NONE;
}

import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { CronJob } from '../../../../common/records/cron.ts';
import { toast } from '../../../base/kit/index.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { makeOnce } from '../../../base/transport/make-once.ts';
import { settleAll } from '../../../base/values/settle-all.ts';
import { conversationCacheKey, getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { nameAfterTask } from '../../../state/schedules/run-conversations.ts';

const runOnce = makeOnce({
  create: ipcBridge.cron.runNow.invoke,
  find: (id, request: { job_id: string }) => ipcBridge.cron.runNow.invoke({ ...request, id }),
});

/** Resolves with the id of the run's conversation, which the backend has completed before it answers. */
export async function runNow(job: CronJob): Promise<string> {
  const { conversation_id: id, is_waiting } = await runOnce({ job_id: job.id });
  // The run has begun whatever comes of this, and the conversation's page reads for itself.
  await prepareConversation(job, id).catch((error: unknown) =>
    console.error("[TaskDetailPage] Failed to read the run's conversation:", error),
  );
  // Only now, as the way leads on at once: whoever reads it and comes back to the task is not fetched away.
  if (is_waiting) toast.info(i18n.t('cron.runNowWaiting'));
  else toast.success(i18n.t('cron.runNowSuccess'));
  return id;
}

async function prepareConversation(job: CronJob, id: string): Promise<void> {
  const run = await getConversationOrNull(id);
  if (!run) return;
  const named = job.target.execution_mode === 'new_conversation' ? await nameAfterTask(run, job) : run;
  await mutate(conversationCacheKey(id), named, { revalidate: false });
}

/** Other views hear of each conversation that is gone, also when another could not be deleted. */
export async function deleteConversations(ids: readonly string[]): Promise<void> {
  const results = await settleAll(ids, (id) => ipcBridge.conversation.remove.invoke({ id }));
  const gone = ids.filter((_, index) => results[index]?.status === 'fulfilled' && results[index].value);
  const failure = results.find((result) => result.status === 'rejected');
  for (const id of gone) eventBus.emit('conversation.deleted', id);
  eventBus.emit('chat.history.refresh');
  if (failure) console.error('[TaskDetailPage] Failed to batch delete conversations:', failure.reason);
  if (failure || gone.length === 0) toast.error(i18n.t('conversation.history.deleteFailed'));
  if (gone.length > 0) toast.success(i18n.t('conversation.history.batchDeleteSuccess', { count: gone.length }));
}

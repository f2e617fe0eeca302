import type { ApiConversation } from '../../../common/records/conversation.ts';
import type { CronAgentConfig, CronJob } from '../../../common/records/cron.ts';
import { ApiError } from '../../base/errors.ts';
import type { ScheduleContext } from './parts.ts';

export function requireJob({ store }: Pick<ScheduleContext, 'store'>, id: string): CronJob {
  const job = store.find(id);
  if (!job) throw new ApiError('NOT_FOUND', 'There is no such scheduled task');
  return job;
}

/** Saves a changed task, with these changes of its state, and tells the windows. */
export function commitJob(
  { store, broadcast }: Pick<ScheduleContext, 'store' | 'broadcast'>,
  changed: CronJob,
  state: CronJob['state'] = {},
): CronJob {
  const job = { ...changed, state: { ...changed.state, ...state } };
  store.save(job);
  broadcast('cron.job-updated', job);
  return job;
}

/** For runs in new conversations that are set up as this one is. */
export function copyAgentConfig(
  { agents }: Pick<ScheduleContext, 'agents'>,
  { assistant, model, extra }: ApiConversation,
): CronAgentConfig {
  return {
    name: assistant?.name,
    assistant_id: assistant?.id,
    mode: agents.find(extra.agent_id ?? '')?.yolo_id ?? 'yolo',
    model_id: model?.model ?? extra.current_model_id,
    model: model ?? undefined,
    workspace: extra.is_temporary_workspace ? undefined : extra.workspace,
  };
}

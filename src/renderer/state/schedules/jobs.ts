import type { ConversationExtra } from '../../../common/records/conversation.ts';
import type { CronJob } from '../../../common/records/cron.ts';

export function getCronJobStatusFlags({ enabled, state }: Pick<CronJob, 'enabled' | 'state'>) {
  return { hasError: state.last_status === 'error' || state.last_status === 'missed', isPaused: !enabled };
}

/** The scheduled task that a conversation belongs to. */
export function getCronJobIdFromExtra(extra: ConversationExtra | undefined): string | undefined {
  return [extra?.cron_job_id, extra?.cronJobId].find((id) => typeof id === 'string' && id.trim());
}

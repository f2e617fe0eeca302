/*
 * Small pure rules about a scheduled task: the path of its page, whether it fails or is paused,
 * and which task a conversation names.
 */
import type { ConversationExtra } from '../../../common/records/conversation.ts';
import type { CronJob } from '../../../common/records/cron.ts';

export const SCHEDULED_PATH = '/scheduled';

export function taskPath(id: string): string {
  // The id is encoded to stay one path segment: "a/b" gives "/scheduled/a%2Fb".
  return `${SCHEDULED_PATH}/${encodeURIComponent(id)}`;
}

export function isCronJobFailing({ state }: Pick<CronJob, 'state'>): boolean {
  // A missed run counts as a failure, just like one that ended in an error.
  return state.last_status === 'error' || state.last_status === 'missed';
}

/** It runs only on demand. */
export function isManualCronJob({ schedule }: Pick<CronJob, 'schedule'>): boolean {
  return schedule.kind === 'cron' && !schedule.expr;
}

export function getCronJobStatusFlags(job: Pick<CronJob, 'enabled' | 'state'>) {
  // The flags are independent: a disabled task whose last run failed has both.
  return { hasError: isCronJobFailing(job), isPaused: !job.enabled };
}

/** The scheduled task that a conversation belongs to. */
export function getCronJobIdFromExtra(extra: ConversationExtra | undefined): string | undefined {
  return [extra?.cron_job_id, extra?.cronJobId].find((id) => typeof id === 'string' && id.trim());
}

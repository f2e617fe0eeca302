/*
 * Shows the state of a task as a tag and offers the switch that pauses or resumes it. Both read
 * the job they are given and keep no copy, so a change appears once a new job is passed in.
 */
import { useTranslation } from 'react-i18next';
import type { CronJob } from '../../../../common/records/cron.ts';
import { Switch, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { isCronJobFailing, isManualCronJob } from '../../../state/schedules/jobs.ts';
import styles from './TaskState.module.css';
import { AWAITING_ANSWER, useIsAwaitingAnswer } from './task-facts.ts';

export interface CronJobActions {
  pauseJob(id: string): Promise<void>;
  resumeJob(id: string): Promise<void>;
}

export function CronStatusTag({ job }: { job: CronJob }) {
  const { t } = useTranslation();
  const isAwaitingAnswer = useIsAwaitingAnswer(job);
  // The first match wins: a paused task shows as paused even if it failed, and a failing one hides
  // that it waits for an answer.
  const status = !job.enabled ? 'paused' : isCronJobFailing(job) ? 'error' : isAwaitingAnswer ? 'waiting' : 'active';
  return (
    <span className={styles.tag} data-status={status}>
      {t(status === 'waiting' ? AWAITING_ANSWER : `cron.status.${status}`)}
    </span>
  );
}

/** Pauses and resumes. A task that runs only on demand has none. */
export function TaskSwitch({ job, actions }: { job: CronJob; actions: CronJobActions }) {
  const { t } = useTranslation();
  // Stays below the hook, which has to run at every render.
  if (isManualCronJob(job)) return null;

  function toggle(isOn: boolean): void {
    (isOn ? actions.resumeJob(job.id) : actions.pauseJob(job.id)).then(
      () => toast.success(t(isOn ? 'cron.resumeSuccess' : 'cron.pauseSuccess')),
      (error: unknown) => toast.error(getErrorMessage(error)),
    );
  }
  return <Switch aria-label={job.name} checked={job.enabled} onChange={toggle} />;
}

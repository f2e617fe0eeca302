/*
 * Shows a small pill that links to the page of one scheduled task, or nothing when there is no
 * task or the layout is mobile.
 */
import { CalendarClock } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { Tooltip } from '../../base/kit/index.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { useCronJob, useCronJobs } from './job-lists.ts';
import { getCronJobStatusFlags, taskPath } from './jobs.ts';
import styles from './marks.module.css';

/** In a chat's header: the state of the conversation's scheduled task, and the way to its page. */
export function CronJobManager({ conversation_id, cron_job_id }: { conversation_id: string; cron_job_id?: string }) {
  const { t } = useTranslation();
  // Both lists are followed on every render, since hooks may not be skipped. The task named by id
  // wins; until it has loaded, or when it is gone, the conversation's first task stands in.
  const named = useCronJob(cron_job_id).job;
  const [first] = useCronJobs(conversation_id).jobs;
  const job = named ?? first;
  if (useIsMobile() || !job) return null;

  const { hasError, isPaused } = getCronJobStatusFlags(job);
  // The text puts paused before error, while the dot below puts error before paused.
  const label = isPaused ? t('cron.status.paused') : hasError ? t('cron.status.error') : job.name;
  return (
    <Tooltip title={label} arrow={false}>
      <Link to={taskPath(job.id)} className={styles.pill} aria-label={label} data-testid="cron-pill">
        <CalendarClock aria-hidden />
        <span className={styles.dot} data-state={hasError ? 'error' : isPaused ? 'paused' : 'active'} />
      </Link>
    </Tooltip>
  );
}

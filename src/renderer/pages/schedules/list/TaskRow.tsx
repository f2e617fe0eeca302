/*
 * Draws one task of the list: a link to its page with avatar, name, mode and schedule, then its
 * status, a warning and the switch. The facts come from shared hooks, which can still redraw a row
 * by themselves although memo compares nothing but the job.
 */
import { CircleAlert } from 'lucide-react';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { CronJob } from '../../../../common/records/cron.ts';
import { Tooltip } from '../../../base/kit/index.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { isCronJobFailing, isManualCronJob, taskPath } from '../../../state/schedules/jobs.ts';
import { describeCronSchedule, formatCronTime } from '../../../state/schedules/wording.ts';
import { type CronJobActions, CronStatusTag, TaskSwitch } from '../parts/TaskState.tsx';
import { getExecutionModeKeys, useJobAgentMeta, useTaskObstacle } from '../parts/task-facts.ts';
import styles from './list.module.css';

interface TaskRowProps {
  /**
   * Compared by identity, so an update has to bring a new object; a job changed in place would
   * leave the row as it was.
   */
  job: CronJob;
  /** The same for all rows, and at every render. */
  actions: CronJobActions;
}

/** Drawn again only for its own task: when dozens run at once, the page would stand still for their reports. */
export const TaskRow = memo(DrawnTaskRow, (before, after) => before.job === after.job);

function DrawnTaskRow({ job, actions }: TaskRowProps) {
  const { t, i18n } = useTranslation();
  const agent = useJobAgentMeta()(job);
  const { last_error, next_run_at_ms } = job.state;
  // May be empty; the separator is then left out and only the next run is shown.
  const wording = describeCronSchedule(job, t);
  const nextRun = t('cron.nextRunAt', { time: formatCronTime(next_run_at_ms, i18n.language) });
  const lastFailure = last_error ? t('cron.lastErrorWithDetail', { error: last_error }) : t('cron.status.error');
  // An obstacle to the next run goes before the failure of the last one. A last_error that is
  // still stored shows nothing unless the job counts as failing.
  const failure = useTaskObstacle(job, agent) ?? (isCronJobFailing(job) ? lastFailure : undefined);

  return (
    <li className={styles.row}>
      <Link to={taskPath(job.id)} className={styles.open}>
        <span title={agent.name} className={styles.avatar}>
          <AssistantAvatar assistant={agent} shape="circle" size={24} />
        </span>
        <span className={styles.text}>
          <span className={styles.name}>
            <EllipsisText>{job.name}</EllipsisText>
            <span className={styles.chip}>{t(getExecutionModeKeys(job).label)}</span>
          </span>
          <span className={styles.schedule} title={wording ? `${wording} · ${nextRun}` : nextRun}>
            <bdi>{wording}</bdi>
            {wording && ' · '}
            <span>{nextRun}</span>
          </span>
        </span>
      </Link>
      {!isManualCronJob(job) && <CronStatusTag job={job} />}
      {failure && (
        <Tooltip title={failure}>
          <CircleAlert role="img" className={styles.failure} aria-label={failure} />
        </Tooltip>
      )}
      <TaskSwitch job={job} actions={actions} />
    </li>
  );
}

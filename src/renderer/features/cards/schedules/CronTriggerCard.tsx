/*
 * Shows a started run as a single line that is a link as a whole. The task's id and name come from
 * the artifact's payload, each asked for in snake case and camel case.
 */
import { clsx } from 'clsx';
import { ChevronRight, Clock } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { Artifact } from '../../../../common/records/artifact.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import card from '../parts/card.module.css';
import { createPayloadReader } from './payload.ts';
import styles from './schedules.module.css';

/** Marks a run that a scheduled task has started, and leads to the task. */
export function CronTriggerCard({ artifact }: { artifact: Artifact<'cron_trigger'> }) {
  const { t } = useTranslation();
  const read = createPayloadReader(artifact.payload);
  // Encoding keeps the id within one segment of the path: "a/b" becomes "a%2Fb" and cannot lead to
  // another route.
  return (
    <Link
      to={`/scheduled/${encodeURIComponent(read('cron_job_id', 'cronJobId'))}`}
      className={clsx(card.frame, card.line, styles.trigger)}
      data-testid="message-cron-trigger"
    >
      <Clock size={14} aria-hidden />
      <EllipsisText className={card.grow}>
        {t('cron.trigger.runScheduledTask', { name: read('cron_job_name', 'cronJobName') })}
      </EllipsisText>
      <ChevronRight size={14} className={styles.arrow} aria-hidden />
    </Link>
  );
}

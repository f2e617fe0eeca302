/*
 * Turns a conversation's task status into an icon with a translated label, and draws nothing for
 * "none". The label sits on the outer span, as the icon itself is hidden from screen readers.
 */
import { CalendarClock, CircleAlert, CirclePause } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { CronConversationStatus } from './jobs-map.ts';
import styles from './marks.module.css';

/**
 * Has no entry for "none", so the early return must come before the lookup.
 */
const ICONS = { unread: CalendarClock, active: CalendarClock, paused: CirclePause, error: CircleAlert };

export function CronStatusBadge({ status, size = 14 }: { status: CronConversationStatus; size?: number }) {
  const { t } = useTranslation();
  if (status === 'none') return null;
  const Icon = ICONS[status];
  const label = t(`cron.status.${status}`);
  return (
    <span role="img" className={styles.badge} title={label} aria-label={label} data-cron-status={status}>
      <Icon size={size} aria-hidden />
    </span>
  );
}

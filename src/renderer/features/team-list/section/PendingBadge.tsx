import { useTranslation } from 'react-i18next';
import type { Team } from '../../../../common/records/team.ts';
import { formatNumber } from '../../../base/language/format.ts';
import styles from './section.module.css';

const MOST_SHOWN = 99;

/** How many requests the teams wait with. */
export function PendingBadge({ teams }: { teams: readonly Team[] }) {
  const { t, i18n } = useTranslation();
  const count = teams
    .flatMap(({ assistants }) => assistants)
    .reduce((sum, { pending_confirmations }) => sum + pending_confirmations, 0);
  if (count === 0) return null;
  return (
    <span className={styles.badge} role="status" aria-label={t('team.pendingRequests', { count })}>
      {formatNumber(Math.min(count, MOST_SHOWN), i18n.language)}
      {count > MOST_SHOWN && '+'}
    </span>
  );
}

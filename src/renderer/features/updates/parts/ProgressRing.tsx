import { clsx } from 'clsx';
import { useTranslation } from 'react-i18next';
import { formatNumber } from '../../../base/language/format.ts';
import type { UpdateModalState } from '../state.ts';
import styles from './updates.module.css';

/** The card while it is minimised. */
export function ProgressRing({ state: { status, progress }, onClick }: { state: UpdateModalState; onClick(): void }) {
  const { t, i18n } = useTranslation();
  const looks = {
    downloaded: { tone: styles.success, text: '✓', percent: 100 },
    error: { tone: styles.danger, text: '×', percent: progress.percent },
    running: {
      tone: styles.primary,
      text: `${formatNumber(progress.percent, i18n.language)}%`,
      percent: progress.percent,
    },
  };
  const { tone, text, percent } = looks[status === 'downloaded' || status === 'error' ? status : 'running'];
  const label = t('update.restoreUpdateNotification');
  return (
    <button type="button" className={clsx(styles.ring, tone)} aria-label={label} title={label} onClick={onClick}>
      <svg viewBox="0 0 48 48" aria-hidden>
        <circle cx={24} cy={24} r={20} className={styles.track} />
        <circle cx={24} cy={24} r={20} pathLength={100} strokeDasharray={`${percent} 100`} stroke="currentColor" />
      </svg>
      <span dir="ltr">{text}</span>
    </button>
  );
}

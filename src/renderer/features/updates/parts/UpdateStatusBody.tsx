/*
 * Renders the middle of the update dialog: one line, an offer, a progress panel or a failure text,
 * chosen by `state.status` alone. It holds no state and raises a single event, `onOpenLog`. Texts
 * that must read left to right, such as paths, versions and figures, carry their own `dir`, so
 * that they stay in order inside a right-to-left interface.
 */
import { CircleCheck } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { formatBytes, formatNumber } from '../../../base/language/format.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import { getVersionLabel, type UpdateModalState, type UpdateProgress } from '../state.ts';
import styles from './updates.module.css';

export function UpdateStatusBody({ state, onOpenLog }: { state: UpdateModalState; onOpenLog(): void }) {
  const { t } = useTranslation();
  switch (state.status) {
    case 'idle':
      return null;
    case 'checking':
      return (
        <p className={styles.line}>
          <Spinner /> {t('update.checking')}
        </p>
      );
    // Three statuses share the tick, but only `upToDate` has its own title. While the installation
    // is being prepared the text still says that the download is complete.
    case 'upToDate':
    case 'downloaded':
    case 'preparing-install':
      return (
        <p className={styles.line}>
          <CircleCheck size={16} className={styles.success} aria-hidden />
          {t(state.status === 'upToDate' ? 'update.upToDateTitle' : 'update.downloadCompleteTitle')}
        </p>
      );
    // Without `dir="ltr"` a right-to-left page could turn "2.2.0 → 2.3.0" round, so that the
    // update would look like a downgrade.
    case 'available':
      return (
        <p className={styles.offer}>
          <span dir="ltr">{`${state.currentVersion} → ${getVersionLabel(state)}`}</span>
          <Button type="link" size="small" onClick={onOpenLog}>
            {t('update.releaseLog')}
          </Button>
        </p>
      );
    case 'downloading':
      return <UpdateProgressPanel progress={state.progress} />;
    // The message may be in another language than the interface, so the browser takes the
    // direction from the text itself.
    case 'error':
      return (
        <p className={styles.danger} dir="auto">
          {state.errorMsg}
        </p>
      );
    case 'installer-last-failure':
      return (
        <>
          <p>{t('update.installerLastFailure.description')}</p>
          {state.installerLastFailure?.logPath && (
            <code className={styles.path} dir="ltr">
              {state.installerLastFailure.logPath}
            </code>
          )}
        </>
      );
  }
}

/**
 * The numbers are formatted for the current language, while `speed` arrives as finished text and
 * is printed unchanged.
 */
function UpdateProgressPanel({ progress: { percent, transferred, total, speed } }: { progress: UpdateProgress }) {
  const { t, i18n } = useTranslation();
  return (
    <>
      <progress className={styles.bar} max={100} value={percent} aria-label={t('update.downloadingTitle')} />
      <p className={styles.figures}>
        <span dir="ltr">{formatNumber(percent, i18n.language)}%</span>
        <span dir="ltr">{`${formatBytes(transferred, i18n.language)} / ${formatBytes(total, i18n.language)}`}</span>
        <span dir="ltr">{speed}</span>
      </p>
    </>
  );
}

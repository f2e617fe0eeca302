import { TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { InstallFailure } from '../../../../common/records/update.ts';
import { Button } from '../../../base/kit/index.ts';
import styles from './updates.module.css';

export function InstallFailureNote({ failure, onViewLog }: { failure: InstallFailure; onViewLog(): void }) {
  const { t } = useTranslation();
  return (
    <>
      <p className={styles.offer}>
        <span className={styles.line}>
          <TriangleAlert size={16} className={styles.warning} aria-hidden />
          {t('update.installerLastFailure.title')}
        </span>
        <Button type="link" size="small" onClick={onViewLog}>
          {t('update.installerLastFailure.viewLog')}
        </Button>
      </p>
      {failure.reason && (
        <code className={styles.path} dir="ltr">
          {failure.reason}
        </code>
      )}
    </>
  );
}

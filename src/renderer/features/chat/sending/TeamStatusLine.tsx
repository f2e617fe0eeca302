import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { Button } from '../../../base/kit/index.ts';
import type { TeamRuntimeBinding } from '../team-binding.ts';
import styles from './ChatSendBox.module.css';

export function TeamStatusLine({ statusText, onRetryStart }: TeamRuntimeBinding) {
  const { t } = useTranslation();
  if (!statusText) return null;
  return (
    <p className={styles.status} role="status">
      {statusText}
      {onRetryStart && (
        <Button size="small" onClick={() => void onRetryStart().catch(toastFailure('common.failed'))}>
          {t('team.rezu.retryStart')}
        </Button>
      )}
    </p>
  );
}

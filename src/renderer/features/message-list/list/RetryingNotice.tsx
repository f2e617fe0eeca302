import { useTranslation } from 'react-i18next';
import { Alert } from '../../../base/kit/index.ts';
import { useMessageSelector } from '../../../state/messages/use-messages.ts';
import { getChatSurfaceWidthClass } from '../chat-surface.ts';
import styles from './overlays.module.css';
import { findRetryAttempts } from './retry-notice.ts';

export function RetryingNotice() {
  const { t } = useTranslation();
  const attempts = useMessageSelector(findRetryAttempts);
  if (attempts === undefined) return null;
  return (
    <div className={styles.notice}>
      <div className={getChatSurfaceWidthClass()}>
        <Alert type="warning" showIcon title={t('conversation.stream.retrying', { attempts })} />
      </div>
    </div>
  );
}

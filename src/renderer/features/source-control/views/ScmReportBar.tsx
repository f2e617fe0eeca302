/*
 * Reports the outcome of the last action, with a button to close the report and, where it makes
 * sense, one to try again. `describeOutcome` turns the stored outcome into texts and a tone.
 * Closing clears the report in the store, and retrying sends the remembered request once more.
 */
import { clsx } from 'clsx';
import { X } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { actionText, requestScmAction, scmStore } from '../store/actions.ts';
import { describeOutcome } from '../store/outcome.ts';
import styles from './scm.module.css';

/** What came of the last action. */
export function ScmReportBar() {
  const { t } = useTranslation();
  const { outcome, lastAction } = useStore(scmStore.view);
  if (!outcome) return null;
  // `tone` is also used as a class name from the style module, so a new tone needs a class there.
  const { tone, message, detail, retryable } = describeOutcome(outcome, actionText);
  // `clearReport` is passed on detached from the store and so has to work without `this`. Retry
  // needs a remembered request as well as a retryable outcome.
  return (
    <div className={styles.report} role="status">
      <p className={clsx(styles.message, styles[tone])}>{message}</p>
      <IconButton icon={X} size="small" label={t('common.close')} onClick={scmStore.clearReport} />
      {detail && <p className={styles.detail}>{detail}</p>}
      {retryable && lastAction && (
        <Button size="small" className={styles.retry} onClick={() => requestScmAction(lastAction)}>
          {actionText('retry')}
        </Button>
      )}
    </div>
  );
}

import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useMessageSelector } from '../../../state/messages/use-messages.ts';
import { readTip } from '../../cards/read-tip.ts';
import styles from './ChatColumn.module.css';

/** What happens among the rows, of which a screen reader says nothing by itself. */
export function SpokenState({ isProcessing }: { isProcessing: boolean }) {
  const { t } = useTranslation();
  const failure = useMessageSelector((rows) => {
    const last = rows.at(-1);
    return last?.type === 'tips' && last.content.type === 'error' ? last.content : undefined;
  });
  // What ended before the chat was opened is no news.
  const [wasAtWork, setAtWork] = useState(false);
  if (isProcessing && !wasAtWork) setAtWork(true);

  function describe(): string | undefined {
    if (!wasAtWork || isProcessing) return undefined;
    const tip = failure && readTip(failure, t);
    if (!tip) return t('settings.browserNotification.bodyTurnCompleted');
    return 'title' in tip ? tip.title : tip.body;
  }
  return (
    <p role="status" className={styles.spoken}>
      {describe()}
    </p>
  );
}

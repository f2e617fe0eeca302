/*
 * Shows how many conversations are selected in batch mode and archives them after a confirmation.
 * The selection itself lives in `useBatchSelection`; this bar reads it and calls `toggleAll`,
 * whose button offers to cancel once everything is selected.
 */
import { useTranslation } from 'react-i18next';
import { Button, dialog, toast } from '../../../base/kit/index.ts';
import styles from './BatchBar.module.css';
import type { BatchSelection } from './batch-selection.ts';
import { archiveConversations } from './changes.ts';

export function BatchBar({ selection, onDone }: { selection: BatchSelection; onDone(): void }) {
  const { t } = useTranslation();
  const { selectedIds, allSelected, toggleAll } = selection;
  const count = selectedIds.size;

  function askToArchive(): void {
    // The button stays enabled with nothing selected, so the click can explain why nothing
    // happens.
    if (count === 0) {
      toast.warning(t('conversation.history.batchNoSelection'));
      return;
    }
    dialog.confirm({
      title: t('conversation.history.batchArchive'),
      content: t('conversation.history.batchArchiveConfirm', { count }),
      okText: t('conversation.history.batchArchive'),
      cancelText: t('common.cancel'),
      // Archives the ids that were selected when the question was asked, matching the count in its
      // text. `onDone` then ends batch mode, even if some could not be archived.
      onOk: () => archiveConversations([...selectedIds]).then(onDone),
    });
  }

  return (
    <div className={styles.bar}>
      <p className={styles.count} role="status">
        {t('conversation.history.selectedCount', { count })}
      </p>
      <Button onClick={toggleAll}>{t(allSelected ? 'common.cancel' : 'conversation.history.selectAll')}</Button>
      <Button type="primary" onClick={askToArchive}>
        {t('conversation.history.batchArchive')}
      </Button>
    </div>
  );
}

/*
 * Asks the two questions that guard unsaved changes: one before tabs are closed, one before a
 * refresh discards edits. Both open and close by the state in `actions`, and every answer calls
 * back into it, so that little is kept here.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button, Modal } from '../../../base/kit/index.ts';
import styles from './panel.module.css';
import type { GuardedActions } from './use-guarded-actions.ts';

const DIALOG_WIDTH = 440;

interface PreviewCloseConfirmDialogsProps {
  actions: GuardedActions;
  /**
   * Called after the closing question has faded out, whatever the answer was. The refresh question
   * does not call it.
   */
  onCloseAnswered(): void;
}

export function PreviewCloseConfirmDialogs({ actions, onCloseAnswered }: PreviewCloseConfirmDialogsProps) {
  const { t } = useTranslation();
  const [isSaving, setSaving] = useState(false);
  // Kept while the dialog fades out.
  const [count, setCount] = useState(0);
  // Copied during render, so the first frame of the dialog already has the right number. When
  // `closing` becomes undefined the last count stays, and a text about 3 tabs does not turn into
  // that for one.
  if (actions.closing && actions.closing.dirtyCount !== count) setCount(actions.closing.dirtyCount);

  function saveAndClose(): void {
    setSaving(true);
    // `finally` also ends the loading state when saving fails, so the button can be used again.
    void actions.saveAndClose().finally(() => setSaving(false));
  }

  return (
    <>
      <Modal
        centered
        width={DIALOG_WIDTH}
        open={actions.closing !== undefined}
        title={t(count > 1 ? 'preview.closeTabsTitle' : 'preview.closeTabTitle')}
        onCancel={actions.cancelClose}
        afterClose={onCloseAnswered}
        footer={
          <div className={styles.answers}>
            <Button onClick={actions.cancelClose}>{t('common.cancel')}</Button>
            <Button onClick={actions.closeWithoutSave}>{t('preview.closeWithoutSave')}</Button>
            <Button type="primary" loading={isSaving} onClick={saveAndClose}>
              {t('preview.saveAndClose')}
            </Button>
          </div>
        }
      >
        {count > 1 ? t('preview.closeTabsMessage', { count }) : t('preview.closeTabMessage')}
      </Modal>
      <Modal
        centered
        width={DIALOG_WIDTH}
        open={actions.isRefreshAsked}
        title={t('preview.refresh.confirmTitle')}
        cancelText={t('common.cancel')}
        okText={t('preview.refresh.discardAndRefresh')}
        onCancel={actions.cancelRefresh}
        onOk={actions.refreshWithoutSave}
      >
        {t('preview.refresh.confirmMessage')}
      </Modal>
    </>
  );
}

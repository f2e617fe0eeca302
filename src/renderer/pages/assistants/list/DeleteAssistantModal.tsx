/*
 * Asks for confirmation before an assistant is deleted, showing its picture, name and description.
 * The dialog holds its own visibility, and the deletion itself is left to `onConfirm`.
 */
import { useState, useTransition } from 'react';
import { useTranslation } from 'react-i18next';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import styles from './list.module.css';

interface DeleteAssistantModalProps {
  activeAssistant: Assistant;
  /** Resolves to false when it failed; the dialog then stays. */
  onConfirm(): Promise<boolean>;
  /**
   * Comes after closing, whether by cancelling or by a successful deletion, so the parent should
   * keep the dialog mounted until then.
   */
  onClosed(): void;
}

export function DeleteAssistantModal({ activeAssistant, onConfirm, onClosed }: DeleteAssistantModalProps) {
  const { t } = useTranslation();
  const [visible, setVisible] = useState(true);
  // Stays true until the promise from `onConfirm` settles. A result of true hides the dialog and
  // false leaves it open; a rejection would go to the nearest error boundary instead.
  const [isDeleting, startDeleting] = useTransition();
  return (
    <KestModal
      visible={visible}
      variant="standard"
      style={{ width: 400 }}
      header={t('settings.deleteAssistantTitle')}
      okText={t('common.delete')}
      okButtonProps={{ danger: true }}
      confirmLoading={isDeleting}
      onOk={() => startDeleting(async () => setVisible(!(await onConfirm())))}
      onCancel={() => setVisible(false)}
      afterClose={onClosed}
    >
      <p>{t('settings.deleteAssistantConfirm')}</p>
      <div className={styles.doomed}>
        <AssistantAvatar assistant={activeAssistant} />
        <div>
          <p dir="auto">{activeAssistant.name}</p>
          <p className={styles.hint} dir="auto">
            {activeAssistant.description}
          </p>
        </div>
      </div>
    </KestModal>
  );
}

/*
 * Asks before archiving all conversations of one project. The phase moves from asking to archiving
 * to closing, or straight to closing on cancel. The dialog is hidden first, and `onClosed` follows
 * after it has closed, so the parent must keep it mounted until then.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import formStyles from '../../../base/forms/form.module.css';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import type { WorkspaceGroup } from '../grouping.ts';
import { archiveConversations } from './changes.ts';

export function ArchiveProjectDialog({ group, onClosed }: { group: WorkspaceGroup; onClosed(): void }) {
  const { t } = useTranslation();
  const [phase, setPhase] = useState<'asking' | 'archiving' | 'closing'>('asking');
  // Both buttons are locked once archiving begins, so it cannot be started twice. `onCancel`
  // checks the phase too, for ways of closing that use no button.
  const buttonProps = { disabled: phase !== 'asking' };

  async function archive(): Promise<void> {
    setPhase('archiving');
    await archiveConversations(group.conversations.map(({ id }) => id));
    // Reached after a failure as well, because `archiveConversations` reports the outcome in a
    // toast instead of throwing.
    setPhase('closing');
  }

  return (
    <KestModal
      variant="standard"
      visible={phase !== 'closing'}
      header={t('conversation.history.archiveProjectTitle')}
      style={{ width: 400 }}
      okText={t(phase === 'archiving' ? 'conversation.history.archiving' : 'conversation.history.archiveProject')}
      okButtonProps={buttonProps}
      cancelButtonProps={buttonProps}
      onOk={archive}
      onCancel={() => phase === 'asking' && setPhase('closing')}
      afterClose={onClosed}
    >
      <p>
        {t('conversation.history.archiveProjectConfirm', {
          name: group.display_name,
          count: group.conversations.length,
        })}
      </p>
      <p className={formStyles.hint}>{group.workspace}</p>
    </KestModal>
  );
}

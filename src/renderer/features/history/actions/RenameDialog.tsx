/*
 * Edits the name of one conversation. Saving either closes the dialog or, when the name was not
 * stored, returns to editing with the text kept for another try. The closing phase only hides the
 * dialog; `onClosed` is called after that.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Conversation } from '../../../../common/records/conversation.ts';
import { Input } from '../../../base/kit/index.ts';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { renameConversation } from './changes.ts';

export function RenameDialog({ conversation, onClosed }: { conversation: Conversation; onClosed(): void }) {
  const { t } = useTranslation();
  // Taken once, at mount. A later change of `conversation` does not reach the field.
  const [text, setText] = useState(conversation.name);
  const [phase, setPhase] = useState<'editing' | 'saving' | 'closing'>('editing');
  const name = text.trim();

  async function save(): Promise<void> {
    // Enter in the field gets here without the OK button, so the empty name and a second save must
    // be refused here too.
    if (!name || phase !== 'editing') return;
    setPhase('saving');
    const isStored = await renameConversation(conversation.id, name);
    // Cancelling is possible while the name is being saved. The updater sees the current phase,
    // where `phase` would still be the one from before saving, so a failed save cannot reopen a
    // dialog that was cancelled.
    setPhase((current) => (isStored || current === 'closing' ? 'closing' : 'editing'));
  }

  return (
    <KestModal
      variant="standard"
      visible={phase !== 'closing'}
      header={t('conversation.history.renameTitle')}
      style={{ width: 440 }}
      contentStyle={{ borderRadius: 12 }}
      okText={t('conversation.history.saveName')}
      cancelText={t('conversation.history.cancelEdit')}
      okButtonProps={{ disabled: !name }}
      confirmLoading={phase === 'saving'}
      onOk={save}
      onCancel={() => setPhase('closing')}
      afterClose={onClosed}
    >
      <Input
        autoFocus
        allowClear
        dir="auto"
        readOnly={phase !== 'editing'}
        value={text}
        placeholder={t('conversation.history.renamePlaceholder')}
        aria-label={t('conversation.history.renamePlaceholder')}
        onFocus={(event) => event.target.select()}
        onChange={(event) => setText(event.target.value)}
        onPressEnter={() => save()}
      />
    </KestModal>
  );
}

import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import {
  MAX_MEMORY_LENGTH,
  MEMORY_CATEGORIES,
  type MemoryDraft,
  type MemoryEntry,
} from '../../../../common/records/memory.ts';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, Radio } from '../../../base/kit/index.ts';
import styles from './memory.module.css';

interface MemoryDialogProps {
  entry?: MemoryEntry;
  onSaved(): Promise<unknown>;
  onClosed(): void;
}

export function MemoryDialog({ entry, onSaved, onClosed }: MemoryDialogProps) {
  const { t } = useTranslation();
  const [draft, setDraft] = useState<MemoryDraft>(entry ?? { category: 'preference', content: '' });
  const { length } = draft.content.trim();

  async function save(): Promise<boolean> {
    await (entry ? ipcBridge.memory.update.invoke({ ...draft, id: entry.id }) : ipcBridge.memory.create.invoke(draft));
    await onSaved();
    return true;
  }

  return (
    <FormDialog
      title={t(entry ? 'settings.memory.edit' : 'settings.memory.add')}
      failureTitle={t('settings.memory.saveFailed')}
      canSave={length > 0 && length <= MAX_MEMORY_LENGTH}
      onSave={save}
      onClosed={onClosed}
    >
      <Radio.Group
        options={MEMORY_CATEGORIES.map((value) => ({ value, label: t(`settings.memory.categories.${value}`) }))}
        value={draft.category}
        onChange={({ target }) => setDraft({ ...draft, category: target.value })}
      />
      <Input.TextArea
        autoFocus
        aria-label={t('settings.memory.title')}
        autoSize={{ minRows: 4, maxRows: 12 }}
        // A fixed limit would cut the end off a pasted text, without a word.
        count={{ show: true, max: MAX_MEMORY_LENGTH }}
        status={length > MAX_MEMORY_LENGTH ? 'error' : undefined}
        className={styles.counted}
        value={draft.content}
        onChange={({ target }) => setDraft({ ...draft, content: target.value })}
      />
    </FormDialog>
  );
}

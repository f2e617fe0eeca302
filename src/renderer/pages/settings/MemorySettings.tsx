import { Brain, Pencil, Plus, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { MemoryEntry } from '../../../common/records/memory.ts';
import { toastFailure } from '../../base/forms/feedback.ts';
import { Section, SettingRow } from '../../base/forms/Section.tsx';
import { Button, dialog, Switch } from '../../base/kit/index.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { EmptyState, FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { MemoryDialog } from './memory/MemoryDialog.tsx';
import styles from './memory/memory.module.css';

const { memory, realtime } = ipcBridge;

async function loadMemory() {
  const [entries, { enabled }] = await Promise.all([memory.list.invoke({}), memory.getSettings.invoke()]);
  return { entries, enabled };
}

export function MemorySettings() {
  const { t } = useTranslation();
  const { data, error, mutate } = useSWR('memory', loadMemory);
  const [editing, setEditing] = useState<{ entry?: MemoryEntry }>();

  // From an old copy, an edit would undo what another window has written since.
  useEffect(() => memory.changed.on(() => void mutate()), [mutate]);
  useEffect(() => realtime.reconnected.on(() => void mutate()), [mutate]);

  const carryOut = (change: Promise<unknown>, failureKey: string) =>
    change.then(() => mutate(), toastFailure(failureKey));

  function askToDelete({ id, content }: MemoryEntry): void {
    dialog.confirm({
      title: t('common.confirmDelete'),
      content: <bdi className={styles.excerpt}>{content}</bdi>,
      okText: t('common.delete'),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: () => carryOut(memory.archive.invoke({ id }), 'settings.memory.deleteFailed'),
    });
  }

  function askToClear(): void {
    dialog.confirm({
      title: t('settings.memory.clearConfirmTitle'),
      content: t('settings.memory.clearConfirmContent'),
      okText: t('settings.memory.clear'),
      cancelText: t('common.cancel'),
      okButtonProps: { danger: true },
      onOk: () => carryOut(memory.clear.invoke(), 'settings.memory.clearFailed'),
    });
  }

  return (
    <SettingsPageWrapper
      title={t('settings.memory.title')}
      description={t('settings.memory.description')}
      actions={
        <Button type="primary" icon={<Plus size={16} />} onClick={() => setEditing({})}>
          {t('settings.memory.add')}
        </Button>
      }
    >
      {!data && (error ? <FailedState error={error} onRetry={mutate} /> : <Skeleton />)}
      {data && (
        <>
          <SettingRow label={t('settings.memory.enabled')} description={t('settings.memory.enabledDescription')}>
            {(id) => (
              <Switch
                id={id}
                checked={data.enabled}
                onChange={(enabled) => carryOut(memory.setEnabled.invoke({ enabled }), 'settings.memory.settingFailed')}
              />
            )}
          </SettingRow>
          <Section
            title={t('settings.memory.list')}
            action={
              data.entries.length > 0 && (
                <Button danger onClick={askToClear}>
                  {t('settings.memory.clear')}
                </Button>
              )
            }
          >
            {data.entries.length === 0 && <EmptyState icon={Brain} text={t('settings.memory.empty')} />}
            <ul className={styles.list}>
              {data.entries.map((entry) => (
                <li key={entry.id} className={styles.entry}>
                  <div className={styles.texts}>
                    <p className={styles.category}>{t(`settings.memory.categories.${entry.category}`)}</p>
                    <bdi>{entry.content}</bdi>
                  </div>
                  <div className={styles.actions}>
                    <IconButton icon={Pencil} label={t('settings.memory.edit')} onClick={() => setEditing({ entry })} />
                    <IconButton icon={Trash2} label={t('common.delete')} isDanger onClick={() => askToDelete(entry)} />
                  </div>
                </li>
              ))}
            </ul>
          </Section>
        </>
      )}
      {editing && <MemoryDialog {...editing} onSaved={mutate} onClosed={() => setEditing(undefined)} />}
    </SettingsPageWrapper>
  );
}

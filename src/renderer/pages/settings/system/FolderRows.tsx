import { FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SystemFolders } from '../../../../common/records/application.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { leaveApplication } from '../../../base/forms/unsaved.ts';
import { Alert, dialog, Input } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { FeedbackButton } from '../../../features/feedback/FeedbackButton.tsx';
import { restartApplication } from './restart.ts';
import styles from './system.module.css';

const { application } = ipcBridge;

const FOLDERS = [
  { name: 'rezuDir', label: 'settings.rezuDir', pickLabel: 'settings.changeRezuDir' },
  { name: 'logDir', label: 'settings.logDir', pickLabel: 'settings.changeLogDir' },
] as const;

type FolderName = (typeof FOLDERS)[number]['name'];

/** A folder is picked, or typed and sent with Enter. */
export function FolderRows() {
  const { t } = useTranslation();
  const { data: folders, error, mutate } = useSWR<SystemFolders>('system.info', () => application.systemInfo.invoke());
  const [typed, setTyped] = useState<Partial<SystemFolders>>({});
  const [failure, setFailure] = useState<unknown>();

  async function storeAndRestart(next: SystemFolders): Promise<void> {
    await application.updateSystemInfo.invoke(next);
    await mutate(next, { revalidate: false });
    await restartApplication();
  }

  function askToChange(name: FolderName, path: string | undefined): void {
    if (!folders || !path || path === folders[name]) return;
    const { cacheDir, rezuDir, logDir } = folders;
    setFailure(undefined);
    setTyped({ [name]: path });
    dialog.confirm({
      title: t('settings.updateConfirm'),
      content: t('settings.restartConfirm'),
      okText: t('common.confirm'),
      cancelText: t('common.cancel'),
      onOk: () =>
        leaveApplication(() => storeAndRestart({ cacheDir, rezuDir, logDir, [name]: path }).catch(setFailure)),
      afterClose: () => setTyped({}),
    });
  }

  function pick(name: FolderName): void {
    ipcBridge.dialog.showOpen
      .invoke({ defaultPath: folders?.[name], properties: ['openDirectory', 'createDirectory'] })
      .then((paths) => askToChange(name, paths?.[0]), setFailure);
  }

  return (
    <>
      {FOLDERS.map(({ name, label, pickLabel }) => (
        <SettingRow key={name} label={t(label)}>
          {(id) => (
            <form
              className={styles.folder}
              onSubmit={(event) => {
                event.preventDefault();
                askToChange(name, typed[name]?.trim());
              }}
            >
              <Input
                id={id}
                dir="ltr"
                spellCheck={false}
                disabled={!folders}
                value={typed[name] ?? folders?.[name]}
                title={folders?.[name]}
                placeholder={folders && t('settings.dirNotConfigured')}
                onChange={({ target }) => setTyped({ [name]: target.value })}
              />
              <IconButton icon={FolderOpen} label={t(pickLabel)} disabled={!folders} onClick={() => pick(name)} />
            </form>
          )}
        </SettingRow>
      ))}
      {Boolean(failure ?? error) && (
        <Alert
          type="error"
          title={<bdi>{getErrorMessage(failure ?? error)}</bdi>}
          action={<FeedbackButton module="system-settings" />}
        />
      )}
    </>
  );
}

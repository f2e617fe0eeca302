/*
 * Shows the name and password for the WebUI login, and opens a dialog to change either. The status
 * belongs to the parent: a saved dialog hands its change up through `onChange`, and the new status
 * comes back as a prop. The QR login is added only while the server runs and allows remote access.
 */
import { Copy, Pencil } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { WebUIStatus } from '../../../../common/api/webui.ts';
import { Section, SettingRow } from '../../../base/forms/Section.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { copyAndTell } from '../../../features/markdown/export-text.ts';
import styles from '../webui.module.css';
import { PasswordDialog, UsernameDialog } from './dialogs.tsx';
import { QrLoginCard } from './QrLoginCard.tsx';

interface WebuiLoginInfoProps {
  status: WebUIStatus;
  /**
   * Takes just the changed fields. A field given as undefined is a change as well, which is how
   * the initial password is removed.
   */
  onChange(changes: Partial<WebUIStatus>): void;
}

export function WebuiLoginInfo({ status, onChange }: WebuiLoginInfoProps) {
  const { t } = useTranslation();
  // One value for both dialogs, so they can't be open together. Undefined means neither is.
  const [editing, setEditing] = useState<'username' | 'password'>();
  // A missing or empty name is shown, copied and edited as `admin`.
  const username = status.adminUsername || 'admin';
  const close = () => setEditing(undefined);

  // The password is shown only while the status carries the initial one. After a change `onSaved`
  // clears it, and the row says that it is hidden. The QR link prefers the network address and
  // falls back to the local one.
  return (
    <Section title={t('settings.webui.loginInfo')}>
      <SettingRow label={t('settings.webui.username')}>
        <code className={styles.chip}>{username}</code>
        <IconButton icon={Copy} label={t('common.copy')} onClick={() => copyAndTell(username)} />
        <IconButton
          icon={Pencil}
          label={t('settings.webui.editUsernameTooltip')}
          onClick={() => setEditing('username')}
        />
      </SettingRow>
      <SettingRow label={t('settings.webui.initialPassword')}>
        <code className={styles.chip} data-testid="webui-password">
          {status.initialPassword ?? t('settings.webui.passwordHidden')}
        </code>
        <IconButton
          icon={Pencil}
          label={t('settings.webui.resetPasswordTooltip')}
          onClick={() => setEditing('password')}
        />
      </SettingRow>
      {status.running && status.allowRemote && <QrLoginCard origin={status.networkUrl ?? status.localUrl} />}

      {editing === 'username' && (
        <UsernameDialog current={username} onSaved={(adminUsername) => onChange({ adminUsername })} onClosed={close} />
      )}
      {editing === 'password' && (
        <PasswordDialog onSaved={() => onChange({ initialPassword: undefined })} onClosed={close} />
      )}
    </Section>
  );
}

import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { useClientSetting } from '../../../state/settings/client-setting.ts';
import { ClientSwitchRow } from './ClientSettingRows.tsx';

const NOTIFICATIONS_KEY = 'system.notificationEnabled';

export function NotificationRows() {
  const { t } = useTranslation();
  const isOn = useClientSetting(NOTIFICATIONS_KEY) !== false;
  return (
    <>
      <ClientSwitchRow settingKey={NOTIFICATIONS_KEY} label={t('settings.notification')} isOnByDefault />
      {isOn && isDesktopApp() && (
        <ClientSwitchRow
          settingKey="system.cronNotificationEnabled"
          label={t('settings.cronNotificationEnabled')}
          isOnByDefault
        />
      )}
      {isOn && !isDesktopApp() && <BrowserPermissionRow />}
    </>
  );
}

function BrowserPermissionRow() {
  const { t } = useTranslation();
  const [permission, setPermission] = useState(readPermission);
  const text = t(`settings.browserNotification.${permission === 'default' ? 'enable' : permission}`);
  if (permission !== 'default') return <SettingRow label={text} />;
  return (
    <SettingRow label="">
      <Button onClick={() => Notification.requestPermission().then(setPermission)}>{text}</Button>
    </SettingRow>
  );
}

function readPermission(): NotificationPermission | 'insecureContext' {
  return isSecureContext && 'Notification' in window ? Notification.permission : 'insecureContext';
}

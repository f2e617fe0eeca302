import { useTranslation } from 'react-i18next';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { EmptyState } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { WebuiPanel } from './server/WebuiPanel.tsx';

/** The server and its login are managed from the desktop alone. */
export function WebuiSettings() {
  const { t } = useTranslation();
  return (
    <SettingsPageWrapper title={t('settings.webui')}>
      {isDesktopApp() ? <WebuiPanel /> : <EmptyState text={t('settings.webui.browserNotSupportedDesc')} />}
    </SettingsPageWrapper>
  );
}

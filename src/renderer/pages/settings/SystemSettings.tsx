import { useTranslation } from 'react-i18next';
import { SettingRow } from '../../base/forms/Section.tsx';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { SpeechCard } from './speech/SpeechCard.tsx';
import { BrowserDataSettings } from './system/BrowserDataSettings.tsx';
import { CdpSettings } from './system/CdpSettings.tsx';
import { ClientSwitchRow, TimeoutRow } from './system/ClientSettingRows.tsx';
import { CrossSessionRow } from './system/CrossSessionRow.tsx';
import { CloseToTrayRow, DevToolsRow, HardwareAccelerationRow, StartOnBootRow } from './system/DesktopRows.tsx';
import { FolderRows } from './system/FolderRows.tsx';
import { LanguageSelect } from './system/LanguageSelect.tsx';
import { NotificationRows } from './system/NotificationRows.tsx';
import { AGENT_IDLE_TIMEOUT, PREVIEW_SIZE_LIMIT, PROMPT_TIMEOUT } from './system/timeouts.ts';

export function SystemSettings() {
  const { t } = useTranslation();
  const isDesktop = isDesktopApp();
  return (
    <SettingsPageWrapper title={t('settings.system')}>
      <div>
        <SettingRow label={t('settings.language')}>{(id) => <LanguageSelect id={id} />}</SettingRow>
        {isDesktop && <StartOnBootRow />}
        {isDesktop && <CloseToTrayRow />}
        {isDesktop && <HardwareAccelerationRow />}
        <TimeoutRow timeout={PROMPT_TIMEOUT} />
        <TimeoutRow timeout={AGENT_IDLE_TIMEOUT} />
        <TimeoutRow timeout={PREVIEW_SIZE_LIMIT} />
        <ClientSwitchRow settingKey="upload.saveToWorkspace" label={t('settings.saveUploadToWorkspace')} />
        <CrossSessionRow />
        <NotificationRows />
        {isDesktop && <FolderRows />}
        {isDesktop && <DevToolsRow />}
      </div>
      {isDesktop && <CdpSettings />}
      <SpeechCard />
      {isDesktop && <BrowserDataSettings />}
    </SettingsPageWrapper>
  );
}

/*
 * Shows the server panel or the channels inside the settings frame. On the desktop a header with
 * two tabs chooses between them, starting with the server. In a browser the channels are shown
 * without tabs, followed by the current session unless `commercial` is set.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { LoadingState } from '../../base/widgets/states.tsx';
import { ChannelLogo } from '../../features/channels/ChannelLogo.tsx';
import { CurrentSession } from '../../features/settings-frame/CurrentSession.tsx';
import { SettingsPageHeader } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { WebuiPanel } from './server/WebuiPanel.tsx';
import styles from './webui.module.css';

/**
 * Loaded when it is first drawn, with the loading state of `LazyBoundary` in its place until then.
 * It is a named export, so its name is passed along.
 */
const ChannelModalContent = lazyView(
  () => import('../../features/channels/ChannelModalContent.tsx'),
  'ChannelModalContent',
);

const TAB_LOGOS = ['telegram', 'lark', 'dingtalk', 'weixin', 'wecom', 'slack', 'discord'] as const;

/** The server and its login are managed from the desktop alone. */
export function WebuiSettings() {
  const { t } = useTranslation();
  const { commercial } = useAuth();
  const isDesktop = isDesktopApp();
  // Outside the desktop no header is drawn, so nothing calls `setTab`: the value stays `channels`,
  // and `WebuiPanel` isn't reached.
  const [tab, setTab] = useState(isDesktop ? 'webui' : 'channels');
  const logos = (
    <span className={styles.channelLogos}>
      {TAB_LOGOS.map((id) => (
        <ChannelLogo key={id} id={id} />
      ))}
    </span>
  );
  // The keys must match the ones compared below, since any key but `webui` shows the channels.
  const tabs = [
    { key: 'webui', label: 'WebUI' },
    {
      key: 'channels',
      label: (
        <>
          {t('settings.channels.title')}
          {logos}
        </>
      ),
    },
  ];

  return (
    <SettingsPageWrapper>
      {isDesktop && <SettingsPageHeader title={t('settings.webui')} tabs={tabs} activeTab={tab} onTabChange={setTab} />}
      <LazyBoundary fallback={<LoadingState />}>
        {tab === 'webui' ? <WebuiPanel /> : <ChannelModalContent />}
      </LazyBoundary>
      {!isDesktop && !commercial && <CurrentSession />}
    </SettingsPageWrapper>
  );
}

import { Blocks, Bot, CalendarClock, Frame, ListChecks, Search, SquarePen } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type NavigateOptions, useLocation, useNavigate } from 'react-router';
import { blurActiveElement } from '../../base/keyboard/focus.ts';
import { getLastNonSettingsPath } from '../../base/navigation/last-page.ts';
import { HOME_PATH, isSettingsPath } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useLayoutContext } from '../../base/viewport/layout-context.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { SiderNavEntry } from '../../base/widgets/SiderNavEntry.tsx';
import { ConversationSearchPopover } from '../../features/history/ConversationSearchPopover.tsx';
import styles from './AppSider.module.css';
import { useLogoutShortcut } from './parts/logout-shortcut.ts';
import { SiderFooter } from './parts/SiderFooter.tsx';
import { SiderLists } from './parts/SiderLists.tsx';

const SettingsSider = lazyView(() => import('../../features/settings-frame/SettingsSider.tsx'), 'SettingsSider');

const ENTRIES = [
  ...(isDesktopApp() ? [{ path: '/canvas', label: 'settings.media.canvas', icon: Frame, keepsBatchMode: true }] : []),
  { path: '/assistants', label: 'settings.assistants', icon: Bot },
  { path: '/skills', label: 'settings.skillCenter.title', icon: Blocks },
  { path: '/scheduled', label: 'cron.scheduledTasks', icon: CalendarClock, isExact: true },
];

/** What the sider holds. The layout gives it its place, and hides it whole when it is collapsed. */
export function AppSider() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const layout = useLayoutContext();
  const [batchMode, setBatchMode] = useState(false);
  const isOnSettings = isSettingsPath(pathname);
  useLogoutShortcut();

  /** After every navigation that starts here. */
  function onSessionClick(): void {
    if (layout?.isMobile) layout.setSiderCollapsed(true);
  }

  function open(path: string, options?: NavigateOptions): void {
    blurActiveElement();
    void navigate(path, options);
    onSessionClick();
  }

  function startNewChat(): void {
    setBatchMode(false);
    open(HOME_PATH, { state: { resetAssistant: true } });
  }

  return (
    <>
      <div className={styles.body}>
        {isOnSettings && (
          <LazyBoundary>
            <SettingsSider onOpen={open} />
          </LazyBoundary>
        )}
        {!isOnSettings && (
          <>
            <nav className={`orvel-sider-nav ${styles.nav}`}>
              <div className={`orvel-sider-toolbar ${styles.toolbar}`}>
                <SiderNavEntry
                  className="orvel-new-chat"
                  icon={SquarePen}
                  label={t('conversation.welcome.newConversation')}
                  onClick={startNewChat}
                />
                <IconButton
                  className="orvel-shell-icon"
                  icon={ListChecks}
                  label={t(batchMode ? 'conversation.history.batchModeExit' : 'conversation.history.batchManage')}
                  aria-pressed={batchMode}
                  onClick={() => setBatchMode(!batchMode)}
                />
              </div>
              {layout?.isMobile && (
                <ConversationSearchPopover
                  renderTrigger={({ onClick }) => (
                    <SiderNavEntry icon={Search} label={t('conversation.historySearch.shortTitle')} onClick={onClick} />
                  )}
                  onSessionClick={() => {
                    setBatchMode(false);
                    onSessionClick();
                  }}
                />
              )}
              {ENTRIES.map(({ path, label, icon, isExact, keepsBatchMode }) => (
                <SiderNavEntry
                  key={path}
                  icon={icon}
                  label={t(label)}
                  isCurrent={isExact ? pathname === path : pathname.startsWith(path)}
                  onClick={() => {
                    if (!keepsBatchMode) setBatchMode(false);
                    open(path);
                  }}
                />
              ))}
            </nav>
            <hr className={`orvel-sider-divider ${styles.divider}`} />
            <LazyBoundary>
              <SiderLists batchMode={batchMode} onBatchModeChange={setBatchMode} onSessionClick={onSessionClick} />
            </LazyBoundary>
          </>
        )}
      </div>
      <SiderFooter
        isOnSettings={isOnSettings}
        onSettingsClick={() => open(isOnSettings ? getLastNonSettingsPath() : '/settings/account')}
      />
    </>
  );
}

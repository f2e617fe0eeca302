/*
 * Frames a settings page and, on mobile, puts a row of tab links above it, built from the list
 * that `useSettingsTabs` returns. The page's content learns through context that its view mode is
 * 'page'; outside this provider the mode is 'modal'.
 */
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { NavLink } from 'react-router';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { Page } from '../../base/widgets/Page.tsx';
import styles from './SettingsPageWrapper.module.css';
import { useSettingsTabs } from './tabs.ts';
import { SettingsViewModeProvider } from './view-mode.ts';

/** The frame of a settings page. On a phone, where the sider is hidden, the tabs stand above the page. */
export function SettingsPageWrapper(props: ComponentProps<typeof Page>) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  const tabs = useSettingsTabs();
  return (
    <div className={styles.frame}>
      {isMobile && (
        <nav className={styles.tabs} aria-label={t('common.settings')}>
          {tabs.map(({ path, label }) => (
            <NavLink key={path} to={path} className={styles.tab} ref={revealIfCurrent}>
              {label}
            </NavLink>
          ))}
        </nav>
      )}
      <SettingsViewModeProvider value="page">
        <Page {...props} />
      </SettingsViewModeProvider>
    </div>
  );
}

/**
 * Defined outside the component so that the ref keeps its identity: React calls it when a link
 * mounts, not on each render, which would undo the user's own scrolling of the row. On unmount it
 * gets null.
 */
function revealIfCurrent(tab: HTMLElement | null): void {
  if (tab?.ariaCurrent) tab.scrollIntoView({ block: 'nearest', inline: 'center' });
}

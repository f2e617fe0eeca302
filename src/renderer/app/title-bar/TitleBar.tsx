/*
 * Lays out the bar at the top of the window in three parts: menu, title and toolbar. In the mobile
 * layout a settings page gets a back arrow in place of the menu button, the search and the update
 * badge are gone, and the title and a slot for page actions appear. The route decides the back
 * arrow and which conversation or team the title names. `HistoryButtons` is rendered in both
 * layouts and told to hide itself, because unmounting it would lose its list of visits.
 */
import { clsx } from 'clsx';
import { ArrowLeft, Search } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { getLastNonSettingsPath } from '../../base/navigation/last-page.ts';
import { getRouteConversationId, getRouteTeamId, isSettingsPath } from '../../base/navigation/navigation.ts';
import { isDesktopApp, isFrameless, isMacPlatform } from '../../base/platform/platform.ts';
import { TITLEBAR_ACTIONS_SLOT_ID } from '../../base/viewport/actions-slot.ts';
import type { Layout } from '../../base/viewport/layout-context.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { WindowControls } from '../../base/widgets/WindowControls.tsx';
import { ConversationSearchPopover } from '../../features/history/ConversationSearchPopover.tsx';
import { CreditsPopoverGate } from './parts/CreditsPopoverGate.tsx';
import { HistoryButtons } from './parts/HistoryButtons.tsx';
import { MenuButton } from './parts/MenuButton.tsx';
import { MobileTitle } from './parts/MobileTitle.tsx';
import { ReportIssueButton } from './parts/ReportIssueButton.tsx';
import { UpdateBadge } from './parts/UpdateBadge.tsx';
import styles from './TitleBar.module.css';

/**
 * Takes the whole layout as its props, because `MenuButton` needs the sider's state and setter as
 * well as `isMobile`.
 */
export function TitleBar(layout: Layout) {
  const { isMobile } = layout;
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  // A frameless window on a Mac keeps the system's own buttons inside the bar, so the menu gets a
  // class of its own beside them. The mobile layout does without it.
  const hasSystemButtons = isFrameless() && isMacPlatform() && !isMobile;

  return (
    <header
      className={clsx(styles.bar, isFrameless() && styles.dragArea)}
      style={{ minBlockSize: getBarHeight(isMobile) }}
    >
      <div className={clsx(styles.menu, hasSystemButtons && styles.besideSystemButtons)}>
        {isMobile && isSettingsPath(pathname) ? (
          <IconButton
            size="bar"
            icon={ArrowLeft}
            isMirrored
            label={t('common.back')}
            onClick={() => navigate(getLastNonSettingsPath())}
          />
        ) : (
          <MenuButton {...layout} />
        )}
        {!isMobile && (
          <ConversationSearchPopover
            renderTrigger={({ onClick, isActive }) => (
              <IconButton
                size="bar"
                icon={Search}
                label={t('conversation.historySearch.tooltip')}
                aria-expanded={isActive}
                onClick={onClick}
              />
            )}
          />
        )}
        <HistoryButtons isHidden={isMobile} />
        {isDesktopApp() && !isMobile && <UpdateBadge />}
      </div>
      <div className={styles.title}>
        {isMobile && (
          <MobileTitle conversationId={getRouteConversationId(pathname)} teamId={getRouteTeamId(pathname)} />
        )}
      </div>
      <div className={styles.toolbar}>
        {isMobile && <div id={TITLEBAR_ACTIONS_SLOT_ID} className={styles.slot} />}
        <CreditsPopoverGate />
        <ReportIssueButton />
        <WindowControls />
      </div>
    </header>
  );
}

/**
 * The least height in pixels, as React adds the unit to a plain number.
 */
function getBarHeight(isMobile: boolean): number {
  // In the desktop app the platform alone decides: the mobile layout on a Mac still gets 45, not
  // 48.
  if (isDesktopApp()) return isMacPlatform() ? 45 : 42;
  // In a browser the mobile layout gets the taller bar.
  return isMobile ? 48 : 36;
}

import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { createPath, Outlet, useLocation, useNavigate } from 'react-router';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { useNoStrayPaste } from '../../base/keyboard/stray-paste.ts';
import { useTypedAhead } from '../../base/keyboard/typed-ahead.ts';
import { closeDialogs } from '../../base/kit/feedback.ts';
import { forgetPage, rememberLastPage } from '../../base/navigation/last-page.ts';
import { conversationPath, setGlobalNavigate } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { type Layout, LayoutContext } from '../../base/viewport/layout-context.ts';
import { useIsMobileViewport } from '../../base/viewport/viewport.ts';
import { WaitingChats } from '../../pages/home/WaitingChats.tsx';
import { useAgentSync } from '../../state/assistants/agent-sync.ts';
import { useConversationListSync } from '../../state/conversations/list-sync.ts';
import { useEventBusListener } from '../../state/events/event-bus.ts';
import { useNoStrayDrops } from '../../state/uploads/stray-drops.ts';
import { PullToRefresh } from '../installed-app/PullToRefresh.tsx';
import { useBrowserNotification, useDesktopNotification } from '../notifications/turn-notifications.ts';
import { useCrossSessionLoopGuard } from '../notifications/use-loop-guard.tsx';
import { ConnectionNotice } from '../startup/ConnectionNotice.tsx';
import { FormerHistoryNotice } from '../startup/FormerHistoryNotice.tsx';
import { WebuiOffNotice } from '../startup/WebuiOffNotice.tsx';
import { TitleBar } from '../title-bar/TitleBar.tsx';
import styles from './AppLayout.module.css';
import { EditMenuHolder } from './frame/EditMenuHolder.tsx';
import { useGlobalShortcuts } from './frame/global-shortcuts.ts';
import { PageAndPreview } from './frame/PageAndPreview.tsx';
import { SiderFrame } from './frame/SiderFrame.tsx';
import { SpokenRequests } from './frame/SpokenRequests.tsx';
import { WithheldCssNotice } from './frame/WithheldCssNotice.tsx';
import { useWritingOn } from './frame/writing-on.ts';

/** The frame around every page of a signed-in window. */
export function AppLayout({ sider }: { sider: ReactNode }) {
  const layout = useLayout();
  const navigate = useNavigate();
  const place = useLocation();
  const path = createPath(place);
  const { user } = useAuth();

  useConversationListSync();
  useAgentSync();
  useDesktopNotification();
  useBrowserNotification();
  useCrossSessionLoopGuard(user ? String(user.id) : undefined);
  useGlobalShortcuts(layout);
  useTypedAhead(useWritingOn());
  useNoStrayPaste();
  useNoStrayDrops();
  // A question of a session that has ended must not stand above the sign-in.
  useEffect(() => closeDialogs, []);
  useEffect(() => rememberLastPage(path), [path]);
  useEventBusListener('conversation.deleted', (id) => forgetPage(conversationPath(id)));
  useEffect(() => {
    setGlobalNavigate(navigate);
    return () => setGlobalNavigate(undefined);
  }, [navigate]);

  return (
    <LayoutContext value={layout}>
      <div className={styles.shell}>
        <TitleBar {...layout} />
        <div className={styles.row}>
          <SiderFrame {...layout}>{sider}</SiderFrame>
          <main className={`layout-content ${styles.content}`} inert={layout.isMobile && !layout.siderCollapsed}>
            <PullToRefresh />
            <PageAndPreview>
              <Outlet />
            </PageAndPreview>
          </main>
        </div>
      </div>
      <SpokenRequests />
      <WaitingChats />
      <WithheldCssNotice />
      {isDesktopApp() && <EditMenuHolder />}
      {isDesktopApp() ? <FormerHistoryNotice /> : <ConnectionNotice />}
      {isDesktopApp() && <WebuiOffNotice />}
    </LayoutContext>
  );
}

function useLayout(): Layout {
  const isMobile = useIsMobileViewport();
  const [isHidden, setIsHidden] = useState(false);
  // A narrow window has a state of its own: the sider is back when the window is wide again.
  const [isDrawerClosed, setIsDrawerClosed] = useState(true);
  useEffect(() => setIsDrawerClosed(true), [isMobile]);
  const siderCollapsed = isMobile ? isDrawerClosed : isHidden;
  const setSiderCollapsed = isMobile ? setIsDrawerClosed : setIsHidden;
  return useMemo(
    () => ({ isMobile, siderCollapsed, setSiderCollapsed }),
    [isMobile, siderCollapsed, setSiderCollapsed],
  );
}

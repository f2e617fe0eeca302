import { type ReactNode, useDeferredValue, useEffect, useState } from 'react';
import { createPortal } from 'react-dom';
import { useLocation } from 'react-router';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { useStore } from '../../../base/react/store.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { runningPages } from '../../../features/html-preview/running-pages.ts';
import { getPageBox } from '../../../features/in-app-browser/page-box.ts';
import { isWebPage } from '../../../state/preview-tabs/browser-tabs.ts';
import { isDocument } from '../../../state/preview-tabs/file-types.ts';
import {
  closePreview,
  hasPreviewPanel,
  previewStore,
  useIsPreviewMaximized,
  useIsPreviewOpen,
} from '../../../state/preview-tabs/store.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { setCurrentProjectId, useCurrentProjectId } from '../../../state/projects/current-project.ts';

const BrowserTabsHost = lazyView(
  () => import('../../../features/in-app-browser/BrowserTabsHost.tsx'),
  'BrowserTabsHost',
);
const DocumentsHost = lazyView(() => import('../../../features/preview/DocumentsHost.tsx'), 'DocumentsHost');
const HtmlPagesHost = lazyView(() => import('../../../features/html-preview/HtmlPagesHost.tsx'), 'HtmlPagesHost');
const PreviewRegion = lazyView(() => import('../../../features/preview/PreviewRegion.tsx'), 'PreviewRegion');

/** The routed page, and beside the pages of a project the preview panel. */
export function PageAndPreview({ children }: { children: ReactNode }) {
  const isWorkspaceRoute = hasPreviewPanel(useLocation().pathname);
  useEffect(() => {
    if (isWorkspaceRoute) return;
    closePreview();
    setCurrentProjectId(null);
  }, [isWorkspaceRoute]);

  const [projectId, isMobile, isOpen] = [useCurrentProjectId(), useIsMobile(), useIsPreviewOpen()];
  const isWanted = projectId !== null && !isMobile && isOpen;
  // Deferred, the page stays as it is until the panel's code has come.
  const isShown = useDeferredValue(isWanted) && isWanted;
  const isPageHidden = useIsPreviewMaximized() && isShown;
  return (
    <>
      <div hidden={isPageHidden} style={{ display: isPageHidden ? 'none' : 'contents' }}>
        {children}
      </div>
      <LazyBoundary onClose={closePreview}>{isShown && <PreviewRegion />}</LazyBoundary>
      <TabPages isPage={isWebPage}>
        <BrowserTabsHost />
      </TabPages>
      <TabPages isPage={isDocument}>
        <DocumentsHost />
      </TabPages>
      <HtmlPages />
    </>
  );
}

/** The pages of tabs belong to the frame, from the first one on: a panel comes and goes. */
function TabPages({ isPage, children }: { isPage(tab: PreviewTab): boolean; children: ReactNode }) {
  const hasPages = useStore(previewStore, ({ tabs }) => tabs.some(isPage));
  const [isNeeded, setNeeded] = useState(hasPages);
  if (hasPages && !isNeeded) setNeeded(true);
  if (!isNeeded) return null;
  return createPortal(<LazyBoundary>{children}</LazyBoundary>, getPageBox().element);
}

function HtmlPages() {
  const hasPages = useStore(runningPages, (pages) => pages.length > 0);
  return <LazyBoundary>{hasPages && <HtmlPagesHost />}</LazyBoundary>;
}

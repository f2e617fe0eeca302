import { type ReactNode, useDeferredValue, useEffect } from 'react';
import { useLocation } from 'react-router';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import {
  closePreview,
  hasPreviewPanel,
  useIsPreviewMaximized,
  useIsPreviewOpen,
} from '../../../state/preview-tabs/store.ts';
import { setCurrentProjectId, useCurrentProjectId } from '../../../state/projects/current-project.ts';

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
    </>
  );
}

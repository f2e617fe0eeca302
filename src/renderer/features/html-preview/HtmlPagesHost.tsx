import { useEffect } from 'react';
import { createPortal } from 'react-dom';
import { onSignOut } from '../../base/auth/session.ts';
import { LazyBoundary } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { previewStore } from '../../state/preview-tabs/store.ts';
import { HTMLRenderer } from './HTMLRenderer.tsx';
import { endAllPages, endPagesOfClosedTabs, runningPages } from './running-pages.ts';

/** The pages of all previewed HTML files, each in the box that its tab shows. */
export function HtmlPagesHost() {
  const pages = useStore(runningPages);
  useEffect(() => previewStore.subscribe(endPagesOfClosedTabs), []);
  useEffect(() => onSignOut(endAllPages), []);
  return pages.map(
    ({ tabId, box, isShown, reloadCount, props }) =>
      props &&
      createPortal(
        <LazyBoundary>
          <HTMLRenderer {...props} isShown={isShown} reloadCount={reloadCount} />
        </LazyBoundary>,
        box.element,
        tabId,
      ),
  );
}

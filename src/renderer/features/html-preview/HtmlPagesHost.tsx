/*
 * Renders all running HTML pages from one place, each through a portal into its own box element,
 * so a page's React state belongs to this host and not to the view of the tab. The list comes from
 * the runningPages store, where closed tabs and signing out end pages and reloads are counted.
 */
import { useEffect } from 'react';
import { createPortal } from 'react-dom';
import { onSignOut } from '../../base/auth/session.ts';
import { LazyBoundary } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { notePageFile } from '../../state/preview-tabs/page-files.ts';
import { previewStore } from '../../state/preview-tabs/store.ts';
import { registerPreviewReloader } from '../../state/preview-tabs/viewer.ts';
import { HTMLRenderer } from './HTMLRenderer.tsx';
import { endAllPages, endPagesOfClosedTabs, type RunningPage, reloadPage, runningPages } from './running-pages.ts';

/** The pages of all previewed HTML files, each in the box that its tab shows. */
export function HtmlPagesHost() {
  const pages = useStore(runningPages);
  useEffect(() => previewStore.subscribe(endPagesOfClosedTabs), []);
  useEffect(() => onSignOut(endAllPages), []);
  // The tab id is the key, so a page that ends leaves the others mounted.
  return pages.map((page) => createPortal(<Page {...page} />, page.box.element, page.tabId));
}

/**
 * The host's own values follow the spread props and so override any of the same name. Without
 * props nothing is drawn, but the reloader is already registered.
 */
function Page({ tabId, props, isShown, reloadCount, refreshCount }: RunningPage) {
  useEffect(() => registerPreviewReloader(tabId, (isAsked) => reloadPage(tabId, isAsked)), [tabId]);
  return (
    <LazyBoundary>
      {props && (
        <HTMLRenderer
          {...props}
          isShown={isShown}
          reloadCount={reloadCount}
          refreshCount={refreshCount}
          onFileRead={(path) => void notePageFile(tabId, path)}
        />
      )}
    </LazyBoundary>
  );
}

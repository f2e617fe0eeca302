import { createContext, type ReactNode, use, useEffect, useEffectEvent } from 'react';
import { createStore } from '../../base/react/store.ts';
import type { PreviewTab } from './tab.ts';

/** What the panel and the view of a tab know of each other. */

export type ViewMode = 'preview' | 'source';

/** A viewer fills its parent and is made anew for each tab. */
export interface ViewerProps {
  tab: PreviewTab;
  viewMode: ViewMode;
  /** Editor and preview side by side. */
  isSplit: boolean;
  /** Clicks in an HTML page pick elements. */
  inspectMode: boolean;
  /** The whole text after an edit. */
  onChange(content: string): void;
}

export interface ToolbarExtras {
  left?: ReactNode;
  right?: ReactNode;
}

/** What the view in front adds to the toolbar. */
export const toolbarExtras = createStore<ToolbarExtras | null>(null);
export const TOOLBAR_SLOT = { setExtras: toolbarExtras.set };
export const PreviewToolbarExtrasProvider = createContext<typeof TOOLBAR_SLOT | null>(null);

/** Null outside the panel, and behind another tab. A view that sets extras sets null when it goes. */
export function usePreviewToolbarExtras() {
  return use(PreviewToolbarExtrasProvider);
}

/** For a document, which stays when nobody looks: one that may be stale is looked after when somebody returns to it. */
export function useReloadOnReturn(isStale: boolean, reload: () => void): void {
  const isShown = usePreviewToolbarExtras() !== null;
  const handleReturn = useEffectEvent(() => isStale && reload());
  useEffect(() => {
    if (isShown) handleReturn();
  }, [isShown]);
}

type Reload = (isAsked: boolean) => void;

const reloaders = new Map<string, Reload>();

/** For a view that reads its file by itself: the panel's refresh button then calls `reload`. */
export function registerPreviewReloader(tabId: string, reload: Reload): () => void {
  if (reloaders.has(tabId) && reloaders.get(tabId) !== reload) {
    console.warn(
      `[preview] two viewers registered a reloader for tab "${tabId}"; the earlier one is now unreachable and its refresh would do nothing.`,
    );
  }
  reloaders.set(tabId, reload);
  return () => {
    if (reloaders.get(tabId) === reload) reloaders.delete(tabId);
  };
}

/** `isAsked`: by the person. */
export function triggerPreviewReload(tabId: string, isAsked = false): boolean {
  reloaders.get(tabId)?.(isAsked);
  return reloaders.has(tabId);
}

/** Resolves to whether the page may go; `onAsked` is called when the person has to say so. Nothing when it surely may. */
type LeavePage = (onAsked: () => void) => Promise<boolean> | undefined;

const pageLeavers = new Map<string, LeavePage>();

/** For a web page, which alone knows whether it holds unsaved work. */
export function registerPageLeaver(tabId: string, leave: LeavePage): () => void {
  pageLeavers.set(tabId, leave);
  return () => pageLeavers.delete(tabId);
}

export function leavePage(tabId: string, onAsked: () => void): Promise<boolean> | undefined {
  return pageLeavers.get(tabId)?.(onAsked);
}

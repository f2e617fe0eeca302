import { createContext, use } from 'react';
import { createStore, useStore } from '../../base/react/store.ts';
import { type DomSnippet, EMPTY_TAB_SET, type TabSet } from './tab.ts';

/** All that the frame needs at the start. The other operations load with the views that call them. */

export interface PreviewState extends TabSet {
  isMaximized: boolean;
  /** Nothing is stored while it is null. */
  scopeKey: string | null;
  /** The tabs whose file has changed on disk. */
  tabsWithUpdate: ReadonlySet<string>;
  browserTabLimitHitAt: number | null;
  persistQuotaExceededAt: number | null;
  domSnippets: readonly DomSnippet[];
  /** The tab that the person has opened to type an address. */
  tabToAddress: string | null;
}

export const previewStore = createStore<PreviewState>({
  ...EMPTY_TAB_SET,
  isMaximized: false,
  scopeKey: null,
  tabsWithUpdate: new Set(),
  browserTabLimitHitAt: null,
  persistQuotaExceededAt: null,
  domSnippets: [],
  tabToAddress: null,
});

/** True inside `PreviewProvider`. */
export const PreviewContext = createContext(false);

/** For views that only call operations, and must not render again with every key typed into a tab. */
export function useHasPreview(): boolean {
  return use(PreviewContext);
}

/** Whether the page of this route can show the panel. */
export function hasPreviewPanel(pathname: string): boolean {
  return /^\/(conversation|team)\//.test(pathname);
}

export function useIsPreviewOpen(): boolean {
  return useStore(previewStore, (state) => state.isOpen);
}

export function useIsPreviewMaximized(): boolean {
  return useStore(previewStore, (state) => state.isMaximized);
}

export function changePreview(changes: Partial<PreviewState>): void {
  previewStore.update((state) => ({ ...state, ...changes }));
}

/** For a return to the chat: no control there leads to a panel that was closed on the way. */
export function showUnsavedText(): void {
  if (previewStore.get().tabs.some(({ isDirty }) => isDirty)) changePreview({ isOpen: true });
}

/** Hides the panel and keeps its tabs. */
export function closePreview(): void {
  changePreview({ isOpen: false, isMaximized: false, domSnippets: [] });
}

export function clearPreviewForScope(): void {
  changePreview({ ...EMPTY_TAB_SET, isMaximized: false, domSnippets: [] });
}

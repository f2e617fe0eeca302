import { createStore } from '../../base/react/store.ts';
import { forgetPageFiles, notePageFilesAgain } from '../../state/preview-tabs/page-files.ts';
import { previewStore } from '../../state/preview-tabs/store.ts';
import { createPageBox, type PageBox } from '../in-app-browser/page-box.ts';
import type { HTMLRendererProps } from './page/props.ts';

/** In the desktop application each is a process of its own. */
const MAX_RUNNING_PAGES = 10;

export interface RunningPage {
  tabId: string;
  scopeKey: string | null;
  box: PageBox;
  isShown: boolean;
  /** The page as last shown: what changes while nobody looks is drawn when somebody does. */
  props?: HTMLRendererProps;
  reloadCount: number;
  /** How many of the reloads the person asked for. */
  refreshCount: number;
}

/** The pages of previewed HTML files, the last one shown at the end. They outlive the panel, and so what was typed. */
export const runningPages = createStore<readonly RunningPage[]>([]);

/** Until the returned function is called. */
export function showPage(tabId: string, slot: HTMLElement): () => void {
  const { scopeKey } = previewStore.get();
  const fresh = () => ({ tabId, scopeKey, box: createPageBox(), reloadCount: 0, refreshCount: 0 });
  const page = runningPages.get().find((known) => known.tabId === tabId) ?? fresh();
  const pages = [...runningPages.get().filter((other) => other.tabId !== tabId), { ...page, isShown: true }];
  keepPages(pages, pages.slice(-MAX_RUNNING_PAGES));
  const leave = page.box.showIn(slot);
  return () => {
    changePage(tabId, () => ({ isShown: false }));
    leave();
  };
}

export function drawPage(tabId: string, props: HTMLRendererProps): void {
  changePage(tabId, () => ({ props }));
}

/** A page's text may be the same while its pictures and styles are new. */
export function reloadPage(tabId: string, isAsked: boolean): void {
  notePageFilesAgain(tabId);
  changePage(tabId, ({ reloadCount, refreshCount }) => ({
    reloadCount: reloadCount + 1,
    refreshCount: refreshCount + Number(isAsked),
  }));
}

export function endPagesOfClosedTabs(): void {
  const { scopeKey, tabs } = previewStore.get();
  const isOpen = (page: RunningPage) =>
    page.scopeKey !== scopeKey || tabs.some(({ id, content_type }) => id === page.tabId && content_type === 'html');
  const pages = runningPages.get();
  if (!pages.every(isOpen)) keepPages(pages, pages.filter(isOpen));
}

export function endAllPages(): void {
  keepPages(runningPages.get(), []);
}

function changePage(tabId: string, getChanges: (page: RunningPage) => Partial<RunningPage>): void {
  runningPages.update((pages) => pages.map((page) => (page.tabId === tabId ? { ...page, ...getChanges(page) } : page)));
}

function keepPages(pages: readonly RunningPage[], kept: readonly RunningPage[]): void {
  runningPages.set(kept);
  for (const page of pages) {
    if (kept.includes(page)) continue;
    page.box.remove();
    forgetPageFiles(page.tabId);
  }
}

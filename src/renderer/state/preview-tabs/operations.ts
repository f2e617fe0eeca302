import type { PreviewContentType, PreviewTabMetadata } from '../../../common/records/preview.ts';
import { generateId } from '../../base/values/id.ts';
import { BLANK_PAGE_URL, MAX_BROWSER_TABS } from './browser-tabs.ts';
import { changePreview, previewStore } from './store.ts';
import type { PreviewTab } from './tab.ts';
import { changeTab, clearTabUpdate, getTab } from './tabs/change.ts';
import { findTab, getTabTitle } from './tabs/identity.ts';

export { clearTabUpdate } from './tabs/change.ts';

/** Opens a tab, or shows the one that has this file already. `replace` takes the place of a clean active tab. */
export function openPreview(
  content: string,
  content_type: PreviewContentType,
  metadata?: PreviewTabMetadata,
  options?: { replace?: boolean },
): void {
  const { tabs, activeTabId } = previewStore.get();
  const match = findTab(tabs, content_type, content, metadata);
  if (match) {
    changeTab(match.id, (tab) => reopen(tab, content, metadata));
    if (!match.isDirty) clearTabUpdate(match.id);
    changePreview({ activeTabId: match.id, isOpen: true });
    return;
  }

  const browserTabs = tabs.filter((tab) => tab.content_type === 'browser');
  const isAtLimit = content_type === 'browser' && browserTabs.length >= MAX_BROWSER_TABS;
  const cleanActive = options?.replace ? tabs.find((tab) => tab.id === activeTabId && !tab.isDirty) : undefined;
  const old = cleanActive ?? (isAtLimit ? browserTabs[0] : undefined);

  const id = old?.id ?? createId(content_type);
  const title = getTabTitle(content_type, metadata);
  const fresh = { id, title, content, content_type, metadata, isDirty: false, originalContent: content };
  clearTabUpdate(id);
  changePreview({
    tabs: old ? tabs.map((tab) => (tab === old ? fresh : tab)) : [...tabs, fresh],
    activeTabId: id,
    isOpen: true,
    ...(isAtLimit && { browserTabLimitHitAt: Date.now() }),
  });
}

export function openBrowserTab(url?: string): void {
  openPreview(url?.trim() || BLANK_PAGE_URL, 'browser');
}

/** Asks no questions, also when the tab has unsaved text. */
export function closeTab(tabId: string): void {
  const { tabs: before, activeTabId } = previewStore.get();
  const tabs = before.filter((tab) => tab.id !== tabId);
  clearTabUpdate(tabId);
  changePreview({
    tabs,
    ...(activeTabId === tabId && { activeTabId: tabs.at(-1)?.id ?? null }),
    ...(tabs.length === 0 && { isOpen: false }),
  });
}

export function switchTab(activeTabId: string): void {
  changePreview({ activeTabId });
}

export function toggleMaximized(): void {
  changePreview({ isMaximized: !previewStore.get().isMaximized });
}

/** What the user has typed into the active tab. */
export function updateContent(content: string): void {
  const tab = getTab(previewStore.get().activeTabId);
  if (tab) changeTab(tab.id, () => ({ content, isDirty: content !== tab.originalContent }));
}

export function updateTab(tabId: string, patch: Partial<Pick<PreviewTab, 'title' | 'content' | 'metadata'>>): void {
  changeTab(tabId, (tab) => ({
    title: patch.title || tab.title,
    content: patch.content ?? tab.content,
    metadata: { ...tab.metadata, ...patch.metadata },
  }));
}

export function findPreviewTab(type: PreviewContentType, content: string, metadata?: PreviewTabMetadata) {
  return findTab(previewStore.get().tabs, type, content, metadata) ?? null;
}

export function closePreviewByIdentity(type: PreviewContentType, content: string, metadata?: PreviewTabMetadata): void {
  const tab = findPreviewTab(type, content, metadata);
  if (tab) closeTab(tab.id);
}

let sendBoxHandler: ((text: string) => void) | null = null;

export function setSendBoxHandler(handler: typeof sendBoxHandler): void {
  sendBoxHandler = handler;
}

export function addToSendBox(text: string): void {
  sendBoxHandler?.(text);
}

/** The composer holds one picked element at a time. */
export function addDomSnippet(tag: string, html: string): void {
  changePreview({ domSnippets: [{ id: createId('snippet'), tag, html }] });
}

export function removeDomSnippet(id: string): void {
  changePreview({ domSnippets: previewStore.get().domSnippets.filter((snippet) => snippet.id !== id) });
}

export function clearDomSnippets(): void {
  changePreview({ domSnippets: [] });
}

function reopen(tab: PreviewTab, content: string, given: PreviewTabMetadata = {}): Partial<PreviewTab> {
  // These describe a content, so they come and go with it. Unsaved text keeps its own, above all its stamp.
  const { lastModified, missingFile, oversized, truncated, editable } = (tab.isDirty ? tab.metadata : given) ?? {};
  const metadata = { ...tab.metadata, ...given, lastModified, missingFile, oversized, truncated, editable };
  return tab.isDirty ? { metadata } : { metadata, content, originalContent: content };
}

function createId(kind: string): string {
  return `${kind}-${Date.now()}-${generateId(7)}`;
}

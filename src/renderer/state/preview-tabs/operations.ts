import type { PreviewContentType, PreviewTabMetadata } from '../../../common/records/preview.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { generateId } from '../../base/values/id.ts';
import { isMobileViewport } from '../../base/viewport/viewport.ts';
import { eventBus } from '../events/event-bus.ts';
import { BLANK_PAGE_URL, isWebPage, MAX_BROWSER_TABS } from './browser-tabs.ts';
import { showNewPageFiles } from './disk.ts';
import { changeLeftScope } from './scope.ts';
import { changePreview, previewStore } from './store.ts';
import type { PreviewTab, TabSet } from './tab.ts';
import { changeTab, clearTabUpdate, getTab } from './tabs/change.ts';
import { findTab, getTabTitle } from './tabs/identity.ts';

export { clearTabUpdate } from './tabs/change.ts';

export interface OpenOptions {
  /** Takes the place of the active tab, unless something would be lost with it. */
  replace?: boolean;
  /** Whose tabs it joins: those of the scope in which it was asked for, when the reading took a while. */
  scopeKey?: string | null;
  /** It joins the others, and what is in front stays there. */
  isBehind?: boolean;
}

/** Opens a tab, or shows the one that has this file already. */
export function openPreview(
  content: string,
  content_type: PreviewContentType,
  metadata?: PreviewTabMetadata,
  { replace = false, scopeKey = previewStore.get().scopeKey, isBehind = false }: OpenOptions = {},
): void {
  const before = previewStore.get();
  const place = (set: TabSet) => placeTab(set, content, content_type, metadata, replace);
  if (scopeKey !== before.scopeKey) {
    if (scopeKey !== null) changeLeftScope(scopeKey, place);
    return;
  }
  const { isOpen, tabs, activeTabId } = place(before);
  changePreview({
    tabs,
    ...(!isBehind && { isOpen, activeTabId }),
    ...(content_type === 'browser' && tabs.length === before.tabs.length && { browserTabLimitHitAt: Date.now() }),
  });
  if (!activeTabId) return;
  if (!getTab(activeTabId)?.isDirty) clearTabUpdate(activeTabId);
  void showNewPageFiles(activeTabId);
}

function placeTab(
  { tabs, activeTabId }: TabSet,
  content: string,
  content_type: PreviewContentType,
  metadata: PreviewTabMetadata | undefined,
  replace: boolean,
): TabSet {
  const match = findTab(tabs, content_type, content, metadata);
  if (match) {
    const changed = { ...match, ...reopen(match, content, metadata) };
    return { isOpen: true, tabs: tabs.map((tab) => (tab === match ? changed : tab)), activeTabId: match.id };
  }
  const browserTabs = tabs.filter((tab) => tab.content_type === 'browser');
  const isAtLimit = content_type === 'browser' && browserTabs.length >= MAX_BROWSER_TABS;
  const active = tabs.find((tab) => tab.id === activeTabId);
  const old = isAtLimit ? browserTabs[0] : replace && active && isReplaceable(active) ? active : undefined;

  // A save of the last file that is still ending must not take the new one for its own.
  const id = createId(content_type);
  const title = getTabTitle(content_type, metadata);
  const fresh = { id, title, content, content_type, metadata, isDirty: false, originalContent: content };
  return {
    isOpen: true,
    tabs: old ? tabs.map((tab) => (tab === old ? fresh : tab)) : [...tabs, fresh],
    activeTabId: id,
  };
}

export function openBrowserTab(url?: string): void {
  const address = url?.trim();
  openPreview(address || BLANK_PAGE_URL, 'browser');
  if (!address) changePreview({ tabToAddress: previewStore.get().activeTabId });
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
  turnToComposer();
}

/** The composer holds one picked element at a time. */
export function addDomSnippet(tag: string, html: string): void {
  changePreview({ domSnippets: [{ id: createId('snippet'), tag, html }] });
  turnToComposer();
}

/** What comes next is the question about it. A phone has no room for both, so there a word has to do. */
function turnToComposer(): void {
  changePreview({ isMaximized: false });
  if (isMobileViewport()) toast.success(i18n.t('conversation.workspace.contextMenu.addedToChat'));
  eventBus.emit('sendbox.focus');
}

export function removeDomSnippet(id: string): void {
  changePreview({ domSnippets: previewStore.get().domSnippets.filter((snippet) => snippet.id !== id) });
}

export function clearDomSnippets(): void {
  changePreview({ domSnippets: [] });
}

/** Nobody can tell what has been typed into a web page or the form of a PDF. */
function isReplaceable(tab: PreviewTab): boolean {
  const isRunning = isWebPage(tab) || (['html', 'pdf'].includes(tab.content_type) && !tab.metadata?.missingFile);
  return !tab.isDirty && !isRunning;
}

function reopen(tab: PreviewTab, content: string, given: PreviewTabMetadata = {}): Partial<PreviewTab> {
  // These describe a content, so they come and go with it. Unsaved text keeps its own, above all its stamp.
  const { lastModified, missingFile, readFailure, oversized, truncated, editable } =
    (tab.isDirty ? tab.metadata : given) ?? {};
  const ofContent = { lastModified, missingFile, readFailure, oversized, truncated, editable };
  const metadata = { ...tab.metadata, ...given, ...ofContent };
  return tab.isDirty ? { metadata } : { metadata, content, originalContent: content };
}

function createId(kind: string): string {
  return `${kind}-${Date.now()}-${generateId(7)}`;
}

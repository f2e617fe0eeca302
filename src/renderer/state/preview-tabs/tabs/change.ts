import { changePreview, previewStore } from '../store.ts';
import type { PreviewTab } from '../tab.ts';
import { leftScopes } from './left-scopes.ts';

export function getTab(tabId: string | null): PreviewTab | undefined {
  return previewStore.get().tabs.find((tab) => tab.id === tabId);
}

/** Changes a tab, also one whose scope was left while its save was under way. */
export function changeTab(tabId: string, getChanges: (tab: PreviewTab) => Partial<PreviewTab>): void {
  const change = (tabs: readonly PreviewTab[]) =>
    tabs.map((tab) => (tab.id === tabId ? { ...tab, ...getChanges(tab) } : tab));
  if (getTab(tabId)) changePreview({ tabs: change(previewStore.get().tabs) });
  else for (const [key, set] of leftScopes) leftScopes.set(key, { ...set, tabs: change(set.tabs) });
}

export function setStamp(tabId: string, lastModified: number): void {
  changeTab(tabId, (tab) => ({ metadata: { ...tab.metadata, lastModified } }));
}

/** The whole of the file as it was at `lastModified`, in the place of whatever the tab held. */
export function putFreshContent(tabId: string, content: string, lastModified: number): void {
  changeTab(tabId, (tab) => ({
    content,
    originalContent: content,
    isDirty: false,
    metadata: { ...tab.metadata, lastModified, missingFile: undefined, readFailure: undefined, truncated: undefined },
  }));
  clearTabUpdate(tabId);
}

export function markTabUpdated(tabId: string): void {
  const { tabsWithUpdate } = previewStore.get();
  if (!tabsWithUpdate.has(tabId)) changePreview({ tabsWithUpdate: new Set(tabsWithUpdate).add(tabId) });
}

export function clearTabUpdate(tabId: string): void {
  const tabsWithUpdate = new Set(previewStore.get().tabsWithUpdate);
  if (tabsWithUpdate.delete(tabId)) changePreview({ tabsWithUpdate });
}

import { isRecord, parseJson } from '../../../../common/values.ts';
import { previewStore } from '../store.ts';
import type { TabSet } from '../tab.ts';
import { parseTabSet, toStoredSet } from './persisted.ts';

const RELOAD_KEY = 'orvel.preview.unsaved';

/**
 * The scopes that were left with unsaved text. Local storage may be full, and takes no long text, so these stay in
 * memory, and pass through the session's storage when the page reloads.
 */
export const unsavedSets = new Map<string, TabSet>(takeFromLastPage());

export function parkIfUnsaved(scopeKey: string, { isOpen, tabs, activeTabId }: TabSet): void {
  if (tabs.some((tab) => tab.isDirty)) unsavedSets.set(scopeKey, { isOpen, tabs, activeTabId });
}

export function handToNextPage(): void {
  const { scopeKey, ...current } = previewStore.get();
  const sets = [...unsavedSets, ...(scopeKey === null ? [] : [[scopeKey, current] as const])]
    .filter(([, { tabs }]) => tabs.some((tab) => tab.isDirty))
    .map(([key, set]) => [key, toStoredSet(set, Number.POSITIVE_INFINITY)]);
  try {
    sessionStorage.setItem(RELOAD_KEY, JSON.stringify(Object.fromEntries(sets)));
  } catch (error) {
    console.error('[preview] Unsaved text could not be kept for the next page:', error);
  }
}

function takeFromLastPage(): [string, TabSet][] {
  try {
    const sets = parseJson(sessionStorage.getItem(RELOAD_KEY) ?? '');
    sessionStorage.removeItem(RELOAD_KEY);
    return Object.entries(isRecord(sets) ? sets : {}).map(([key, set]) => [
      key,
      parseTabSet(set, Number.POSITIVE_INFINITY),
    ]);
  } catch {
    // Refused storage holds nothing.
    return [];
  }
}

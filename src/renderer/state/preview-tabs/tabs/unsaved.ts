import { isRecord, parseJson } from '../../../../common/values.ts';
import { previewStore } from '../store.ts';
import type { TabSet } from '../tab.ts';
import { parseTabSet, toStoredSet } from './persisted.ts';

const RELOAD_KEY = 'orvel.preview.unsaved';

/**
 * The scopes that were left with unsaved text. Local storage may be full, and takes no huge text, so these stay in
 * memory, and pass through the session's storage when the page reloads.
 */
export const unsavedSets = new Map<string, TabSet>(readFromLastPage());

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

/** Only once this page will hand them on in its turn: one that never shows tabs must leave them for the next. */
export function takeOverFromLastPage(): void {
  if (readFromLastPage().length > 0) sessionStorage.removeItem(RELOAD_KEY);
}

function readFromLastPage(): [string, TabSet][] {
  try {
    const sets = parseJson(sessionStorage.getItem(RELOAD_KEY) ?? '');
    return Object.entries(isRecord(sets) ? sets : {}).map(([key, set]) => [key, parseTabSet(set)]);
  } catch {
    // Refused storage holds nothing.
    return [];
  }
}

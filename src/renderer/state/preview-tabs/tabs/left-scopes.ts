import { isRecord, parseJson } from '../../../../common/values.ts';
import { isWebPage } from '../browser-tabs.ts';
import { previewStore } from '../store.ts';
import type { TabSet } from '../tab.ts';
import { parseTabSet, toStoredSet } from './persisted.ts';

const RELOAD_KEY = 'orvel.preview.unsaved';
/** Each is a process of its own. */
export const MAX_PAGES_LEFT_RUNNING = 10;

/**
 * The scopes that were left with what no storage holds, the last one left at the end: a running web page, or unsaved
 * text, for which local storage may be too small. Text also passes through the session's storage when the page reloads.
 */
export const leftScopes = new Map<string, TabSet>(readFromLastPage());

export function keepLeftScope(scopeKey: string, { isOpen, tabs, activeTabId }: TabSet): void {
  if (!tabs.some((tab) => tab.isDirty || isWebPage(tab))) return;
  leftScopes.set(scopeKey, { isOpen, tabs, activeTabId });
  let pageCount = 0;
  for (const [key, set] of [...leftScopes].reverse()) {
    pageCount += set.tabs.filter(isWebPage).length;
    if (pageCount > MAX_PAGES_LEFT_RUNNING && !set.tabs.some((tab) => tab.isDirty)) leftScopes.delete(key);
  }
}

export function handToNextPage(): void {
  const { scopeKey, ...current } = previewStore.get();
  const sets = [...leftScopes, ...(scopeKey === null ? [] : [[scopeKey, current] as const])]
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

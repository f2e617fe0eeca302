import { itemsOf, parseJson, textOf } from '../../../common/values.ts';
import { changePreview, previewStore } from './store.ts';
import { EMPTY_TAB_SET, type TabSet } from './tab.ts';
import { keepLeftScope, leftScopes } from './tabs/left-scopes.ts';
import { loadPreviewState, persistPreviewState } from './tabs/persisted.ts';

/** Conversations that work in the same place share their tabs. */
export function getPreviewScopeKey(projectId: string | null | undefined, workspace: string | null | undefined): string {
  return JSON.stringify([projectId ?? null, workspace ?? null]);
}

export function readScopeWorkspace(scopeKey: string | null): string | undefined {
  return textOf(itemsOf(parseJson(scopeKey ?? ''))[1]);
}

/** Puts the tabs of the old scope away and brings back those of the new one. */
export function closePreviewIfScopeChanged(scopeKey: string | null): void {
  const before = previewStore.get();
  if (scopeKey === before.scopeKey) return;
  persistCurrentScope();
  if (before.scopeKey !== null) keepLeftScope(before.scopeKey, before);

  const set = scopeKey === null ? EMPTY_TAB_SET : (leftScopes.get(scopeKey) ?? loadPreviewState(scopeKey));
  if (scopeKey !== null) leftScopes.delete(scopeKey);
  changePreview({ ...set, scopeKey, isMaximized: false, domSnippets: [] });
}

/** For what comes when the person has gone on to another scope, or to another page. */
export function changeLeftScope(scopeKey: string, change: (set: TabSet) => TabSet): void {
  const next = change(leftScopes.get(scopeKey) ?? loadPreviewState(scopeKey));
  const isStored = persistPreviewState(scopeKey, next) && loadPreviewState(scopeKey).tabs.length === next.tabs.length;
  if (leftScopes.has(scopeKey) || !isStored) leftScopes.set(scopeKey, next);
}

export function persistCurrentScope(): void {
  const state = previewStore.get();
  if (state.scopeKey !== null && !persistPreviewState(state.scopeKey, state)) {
    changePreview({ persistQuotaExceededAt: Date.now() });
  }
}

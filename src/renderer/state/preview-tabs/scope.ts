import { changePreview, previewStore } from './store.ts';
import { EMPTY_TAB_SET } from './tab.ts';
import { loadPreviewState, persistPreviewState } from './tabs/persisted.ts';
import { parkIfUnsaved, unsavedSets } from './tabs/unsaved.ts';

/** Conversations that work in the same place share their tabs. */
export function getPreviewScopeKey(projectId: string | null | undefined, workspace: string | null | undefined): string {
  return JSON.stringify([projectId ?? null, workspace ?? null]);
}

/** Puts the tabs of the old scope away and brings back those of the new one. */
export function closePreviewIfScopeChanged(scopeKey: string | null): void {
  const before = previewStore.get();
  if (scopeKey === before.scopeKey) return;
  persistCurrentScope();
  if (before.scopeKey !== null) parkIfUnsaved(before.scopeKey, before);

  const set = scopeKey === null ? EMPTY_TAB_SET : (unsavedSets.get(scopeKey) ?? loadPreviewState(scopeKey));
  if (scopeKey !== null) unsavedSets.delete(scopeKey);
  changePreview({ ...set, scopeKey, isMaximized: false, domSnippets: [] });
}

export function persistCurrentScope(): void {
  const state = previewStore.get();
  if (state.scopeKey !== null && !persistPreviewState(state.scopeKey, state)) {
    changePreview({ persistQuotaExceededAt: Date.now() });
  }
}

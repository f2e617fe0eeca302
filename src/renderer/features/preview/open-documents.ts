/*
 * Derives from the preview store which documents stay mounted, ordered by last view.
 * `DocumentsHost` runs the update on each store change and renders the list.
 */
import { createStore } from '../../base/react/store.ts';
import { isDocument } from '../../state/preview-tabs/file-types.ts';
import { previewStore } from '../../state/preview-tabs/store.ts';
import type { PreviewTab } from '../../state/preview-tabs/tab.ts';

/** Each is a process of its own, or a server. */
const MAX_OPEN_DOCUMENTS = 5;

interface OpenDocument {
  scopeKey: string | null;
  tab: PreviewTab;
}

/** The last one looked at stands at the end. */
export const openDocuments = createStore<readonly OpenDocument[]>([]);

export function updateOpenDocuments(): void {
  const { scopeKey, tabs, activeTabId, isOpen } = previewStore.get();
  const ofScope = tabs.filter(isDocument).map((tab) => ({ scopeKey, tab }));
  // Entries of the current scope get their fresh tab, or go if it was closed. Other scopes stay
  // untouched.
  const known = openDocuments
    .get()
    .flatMap((old) => (old.scopeKey === scopeKey ? ofScope.filter(({ tab }) => tab.id === old.tab.id) : old));
  const shown = isOpen ? ofScope.filter(({ tab }) => tab.id === activeTabId) : [];
  // `includes` compares identity, which works because both lists take their objects from
  // `ofScope`.
  openDocuments.set([...known.filter((old) => !shown.includes(old)), ...shown].slice(-MAX_OPEN_DOCUMENTS));
}

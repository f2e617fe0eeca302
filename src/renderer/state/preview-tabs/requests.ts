/*
 * Checks a request for a preview and opens it in the scope it names, or in the one on screen.
 * Where that would interrupt typing, the tab stays behind.
 */
import { PREVIEW_CONTENT_TYPES, type PreviewRequest } from '../../../common/records/preview.ts';
import { oneOf } from '../../base/values/fields.ts';
import { findPreviewTab, openPreview } from './operations.ts';
import { getPreviewScopeKey } from './scope.ts';
import { previewStore } from './store.ts';
import { parseMetadata } from './tabs/parse.ts';
import { wouldStopTyping } from './typing.ts';

/** A request that names no place is for the tabs on screen. */
export function openRequested({ content, content_type, metadata, project_id, workspace }: PreviewRequest): void {
  const type = oneOf(PREVIEW_CONTENT_TYPES, content_type);
  if (!type || !content || typeof content !== 'string') return;
  const { scopeKey: shownKey, isOpen } = previewStore.get();
  // Only undefined means "no place": a null workspace has a key of its own.
  const scopeKey = workspace === undefined ? shownKey : getPreviewScopeKey(project_id, workspace);
  const isBehind = scopeKey === shownKey && wouldStopTyping();
  const parsed = parseMetadata(metadata);
  openPreview(content, type, parsed, { scopeKey, isBehind });
  // Looked up again because `openPreview` returns nothing; needed only if the panel is closed.
  const tab = isBehind && !isOpen && findPreviewTab(type, content, parsed);
  // Nothing else there leads to the tab.
  if (tab) void import('./offer-tab.tsx').then(({ offerTab }) => offerTab(tab));
}

import { PREVIEW_CONTENT_TYPES, type PreviewRequest } from '../../../common/records/preview.ts';
import { oneOf } from '../../base/values/fields.ts';
import { openPreview } from './operations.ts';
import { getPreviewScopeKey } from './scope.ts';
import { parseMetadata } from './tabs/parse.ts';

/** A request that names no place is for the tabs on screen. */
export function openRequested({ content, content_type, metadata, project_id, workspace }: PreviewRequest): void {
  const type = oneOf(PREVIEW_CONTENT_TYPES, content_type);
  if (!type || !content || typeof content !== 'string') return;
  const scopeKey = workspace === undefined ? undefined : getPreviewScopeKey(project_id, workspace);
  openPreview(content, type, parseMetadata(metadata), { scopeKey });
}

/*
 * Opens a project file in a preview tab. The name decides the content type, whether it can be
 * edited and the language; the ref says where the file is.
 */
import type { WorkspaceSearchHit } from '../../../../common/records/explorer.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { makeProjectFileRef } from '../../../state/files/file-ref.ts';
import { getFileTypeInfo } from '../../../state/preview-tabs/file-types.ts';
import { openFileInPreview } from '../../../state/preview-tabs/open-file.ts';
import { classifyPreviewError, previewErrorMessageKey } from '../../../state/preview-tabs/read-file.ts';

export async function openProjectFile({ pe_id, relative_path, name }: WorkspaceSearchHit): Promise<void> {
  const { contentType, editable } = getFileTypeInfo(name);
  const fileRef = makeProjectFileRef(pe_id, relative_path);
  // "a.test.ts" gives "ts". Without a dot lastIndexOf is -1, so the whole name is used, as with
  // "Makefile".
  const language = name.slice(name.lastIndexOf('.') + 1);
  try {
    await openFileInPreview(contentType, { title: name, file_name: name, fileRef, language, editable });
  } catch (error) {
    // Errors end here as a toast, so callers may ignore the promise.
    toast.error(i18n.t(previewErrorMessageKey(classifyPreviewError(error))));
  }
}

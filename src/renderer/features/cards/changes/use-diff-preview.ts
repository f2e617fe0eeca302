import { useEffect } from 'react';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { getFileTypeInfo } from '../../../state/preview-tabs/file-types.ts';
import { usePreviewLauncher } from '../../../state/preview-tabs/open-file.ts';
import { previewErrorMessageKey } from '../../../state/preview-tabs/read-file.ts';
import { extractNewContentFromDiff, type FileDiffItem } from '../../diff/unified-diff.ts';

/** Opens a changed file, or the change itself, in the preview panel. */
export function useDiffPreviewHandlers({ file_name, fullPath, diff }: FileDiffItem) {
  const { launchPreview, errorKind } = usePreviewLauncher();
  useEffect(() => {
    if (errorKind) toast.error(i18n.t(previewErrorMessageKey(errorKind)));
  }, [errorKind]);

  function handleFileClick(): void {
    const type = getFileTypeInfo(file_name);
    const fallbackContent = type.editable ? extractNewContentFromDiff(diff) : undefined;
    void launchPreview({ ...type, relativePath: fullPath, file_name, fallbackContent, diffContent: diff });
  }

  function handleDiffClick(): void {
    void launchPreview({ file_name, contentType: 'diff', editable: false, language: 'diff', diffContent: diff });
  }
  return { handleFileClick, handleDiffClick };
}

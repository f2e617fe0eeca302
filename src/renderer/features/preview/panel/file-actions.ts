/*
 * Carries out what the menu and the toolbar offer for a tab's file: copying its path, showing it
 * in its folder and opening it in the system. A project file without a known path is named to the
 * backend by its entry, other locations by their value. Each action reports failure in a toast, so
 * callers need not handle a rejected call.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { copyText } from '../../../base/platform/clipboard.ts';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import { mayBeProgram } from '../../../state/files/program-files.ts';
import { classifyPreviewError, previewErrorMessageKey } from '../../../state/preview-tabs/read-file.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { tellCopyFailed } from '../../markdown/export-text.ts';
import { type AbsoluteLocation, getPreviewTabPathInfo } from './tab-path.ts';
import { getNamedFile } from './tab-rules.ts';

export function copyPath(location: AbsoluteLocation): void {
  const copying =
    location.kind === 'projectRef' ? ipcBridge.fs.copyAbsolutePath.invoke(toEntry(location)) : copyText(location.value);
  // The failure handler is the second argument of `then`, so it answers a failed copy and not an
  // error thrown by the success toast.
  copying.then(() => toast.success(i18n.t('common.copySuccess')), tellCopyFailed);
}

export function revealInFolder(location: AbsoluteLocation): void {
  const revealing =
    location.kind === 'projectRef'
      ? ipcBridge.fs.reveal.invoke(toEntry(location))
      : ipcBridge.shell.showItemInFolder.invoke(location.value);
  revealing.catch(() => toast.error(i18n.t('preview.openLocationFailed')));
}

/** An agent chose the file, and the system would run a program: that is only shown in its folder. */
export async function openInSystem(tab: PreviewTab): Promise<void> {
  const file = getNamedFile(tab);
  // The reference wins over `file_path`, and the same choice decides below which call opens the
  // file.
  const path = file ? getFileRefPath(file) : tab.metadata?.file_path;
  const { absolute } = getPreviewTabPathInfo(tab);
  if (!path || !absolute) return toast.error(i18n.t('preview.openInSystemFailed'));
  // This has to come before the open calls, or a program would be started instead of shown.
  if (mayBeProgram(path)) return revealInFolder(absolute);
  try {
    await (file ? ipcBridge.fs.openSystem.invoke({ file }) : ipcBridge.shell.openFile.invoke(path));
    toast.success(i18n.t('preview.openInSystemSuccess'));
  } catch (error) {
    toast.error(i18n.t(previewErrorMessageKey(classifyPreviewError(error))));
  }
}

/**
 * Picks out the two fields that name the entry, so `kind` is not sent along.
 */
function toEntry({ pe_id, relative_path }: { pe_id: string; relative_path: string }) {
  return { pe_id, relative_path };
}

/*
 * Saves media where the person wants it: on the desktop through the host, which answers with the
 * path, in a browser as plain downloads. Either way a failure ends in a logged error and a toast,
 * not in a rejected promise.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { OkAnswer } from '../../../common/records/host-answer.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';
import { downloadFileFromStream } from '../files/file-download.ts';
import { getLastSegment } from '../files/file-names.ts';
import { makeLocalFileRef } from '../files/file-ref.ts';

/** In a browser the source must be a path. */
export function saveMediaAs(source: string, name?: string): Promise<void> {
  if (!isDesktopApp()) return downloadInBrowser([source]);
  return tellWhereSaved(ipcBridge.mediaStudio.saveAs.invoke({ source, name }));
}

export function saveManyMedia(sources: string[]): Promise<void> {
  if (!isDesktopApp()) return downloadInBrowser(sources);
  return tellWhereSaved(ipcBridge.mediaStudio.saveMany.invoke({ sources }));
}

/** Says nothing when the person has cancelled. Of several files it names their folder. */
export async function tellWhereSaved(saving: Promise<OkAnswer<string | string[] | null>>): Promise<void> {
  try {
    const saved = unwrapBridgeResult(await saving);
    // Cuts the first of several paths behind its last separator: `/home/a/x.png` becomes
    // `/home/a/`. An empty list gives undefined and a null answer stays null, and neither brings
    // up a toast.
    const path = Array.isArray(saved) ? saved[0]?.replace(/[^/\\]*$/, '') : saved;
    if (path) toast.success(i18n.t('settings.media.downloaded', { path }));
  } catch (error) {
    tellFailure(error);
  }
}

async function downloadInBrowser(paths: string[]): Promise<void> {
  try {
    // One after another; the first failure ends the loop, so the paths behind it are not
    // downloaded.
    for (const path of paths) await downloadFileFromStream(makeLocalFileRef(path), getLastSegment(path));
  } catch (error) {
    tellFailure(error);
  }
}

function tellFailure(error: unknown): void {
  console.error('[MediaStudio] Failed to save:', error);
  toast.error(i18n.t('conversation.taskSurface.downloadFailed'));
}

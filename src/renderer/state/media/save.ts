import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { OkAnswer } from '../../../common/records/host-answer.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';

export function saveMediaAs(source: string, name?: string): Promise<void> {
  return tellWhereSaved(ipcBridge.mediaStudio.saveAs.invoke({ source, name }));
}

/** Says nothing when the person has cancelled. Of several files it names their folder. */
export async function tellWhereSaved(saving: Promise<OkAnswer<string | string[] | null>>): Promise<void> {
  try {
    const saved = unwrapBridgeResult(await saving);
    const path = Array.isArray(saved) ? saved[0]?.replace(/[^/\\]*$/, '') : saved;
    if (path) toast.success(i18n.t('settings.media.downloaded', { path }));
  } catch (error) {
    console.error('[MediaStudio] Failed to save:', error);
    toast.error(i18n.t('conversation.taskSurface.downloadFailed'));
  }
}

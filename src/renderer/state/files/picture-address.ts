import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../base/transport/bridge-result.ts';
import { buildFileStreamUrl } from './file-stream.ts';

/** The host reads a picture that has a path on its machine. A browser, which cannot ask it, goes to the backend. */
export async function loadPictureAddress(file: FileRef): Promise<string> {
  if (file.kind === 'project' || !isDesktopApp()) return buildFileStreamUrl(file);
  return unwrapBridgeResult(await ipcBridge.mediaStudio.preview.invoke({ path: file.path }));
}

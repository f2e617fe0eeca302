import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { downloadBlob } from '../../base/platform/download.ts';
import { buildFileStreamUrl } from './file-stream.ts';

/** For a file that is known only by its path. The data URL carries its type. */
export async function downloadFileFromBase64(path: string, fileName: string, workspace?: string): Promise<void> {
  const dataUrl = await ipcBridge.fs.getImageBase64.invoke({ path, workspace });
  if (!dataUrl) throw new Error('File data not found');
  downloadBlob(await (await fetch(dataUrl)).blob(), fileName);
}

export async function downloadFileFromStream(file: FileRef, fileName: string): Promise<void> {
  const response = await fetch(buildFileStreamUrl(file));
  if (!response.ok) throw new Error(`File download failed (${response.status})`);
  downloadBlob(await response.blob(), fileName);
}

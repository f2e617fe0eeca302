import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';

/** An address that the browser can load. A path may lie outside the workspace: agents keep a folder of their own. */
export async function resolveImageSource(image: string, workspace: string | undefined): Promise<string> {
  if (/^(data|https?):/.test(image)) return image;
  const source = await ipcBridge.fs.getImageBase64.invoke({ path: resolveWorkspaceFilePath(image, workspace) });
  if (!source) throw new Error('Image file not found');
  return source;
}

export async function fetchImage(source: string): Promise<Blob> {
  const response = await fetch(source);
  if (!response.ok) throw new Error(`The image was answered with status ${response.status}`);
  return response.blob();
}

/** The clipboard takes few types of image; any other goes there as PNG. */
export async function copyImage(image: Blob): Promise<void> {
  const blob = ClipboardItem.supports(image.type) ? image : await encodeAsPng(image);
  await navigator.clipboard.write([new ClipboardItem({ [blob.type]: blob })]);
}

async function encodeAsPng(image: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(image);
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height);
  canvas.getContext('2d')?.drawImage(bitmap, 0, 0);
  return canvas.convertToBlob();
}

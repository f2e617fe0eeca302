import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { downloadBlob } from './download.ts';

/** Whether this browser takes pictures from pages, which none does over plain HTTP. */
export const canCopyImages = () => isSecureContext && 'ClipboardItem' in window;

/** Safari takes only what is promised within the click. */
export function copyImageToClipboard(address: string): Promise<void> {
  return navigator.clipboard.write([new ClipboardItem({ 'image/png': fetchPng(address) })]);
}

/** The clipboard takes PNG, so any other picture is drawn anew at its own size. */
async function fetchPng(address: string): Promise<Blob> {
  const image = await fetchImage(address);
  return image.type === 'image/png' ? image : encodeAsPng(image);
}

export async function saveImage(address: string, name: string): Promise<void> {
  const image = await fetchImage(address);
  downloadBlob(image, nameImageFile(name, image.type));
}

/** The last part of `name`, with the extension of the media type when it has none. */
export function nameImageFile(name: string, mediaType: string): string {
  const fileName = name.split(/[/\\]/).at(-1) || 'image';
  return /\.\w+$/.test(fileName) ? fileName : `${fileName}.${/\/(\w+)/.exec(mediaType)?.[1] ?? 'png'}`;
}

/** Hardly a site lets other pages read its pictures, so the backend gets them. */
async function fetchImage(address: string): Promise<Blob> {
  const isElsewhere = /^https?:/i.test(address) && new URL(address).origin !== location.origin;
  const response = await fetch(isElsewhere ? await ipcBridge.fs.fetchRemoteImage.invoke({ url: address }) : address);
  if (!response.ok) throw new Error(`Image request failed: ${response.status}`);
  return response.blob();
}

/** Through an element, since nothing else decodes SVG. */
async function encodeAsPng(blob: Blob): Promise<Blob> {
  const image = new Image();
  image.src = URL.createObjectURL(blob);
  try {
    await image.decode().catch((cause: unknown) => Promise.reject(new Error('Image could not be decoded', { cause })));
    const { naturalWidth: width, naturalHeight: height } = image;
    if (width === 0 || height === 0) throw new Error('Image has no pixels');
    const canvas = Object.assign(document.createElement('canvas'), { width, height });
    const context = canvas.getContext('2d');
    if (!context) throw new Error('Image conversion is unavailable');
    context.drawImage(image, 0, 0, width, height);
    const png = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'));
    if (!png) throw new Error('Image conversion failed');
    return png;
  } finally {
    URL.revokeObjectURL(image.src);
  }
}

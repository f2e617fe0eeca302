import type { ImageContent } from '@agentclientprotocol/sdk/unstable';
import { findPictureType } from '../../../data/files/picture-type.ts';

/** Claude takes 5 MB in Base64 and this many pixels on a side. Others take more. */
const MAX_BYTES = 3_750_000;
const MAX_SIDE = 8_000;

/** A picture for the model. Throws what is wrong with it, so that the model can make one that it gets. */
export async function toPicture(bytes: Buffer, named: string): Promise<ImageContent & { size: string }> {
  const mimeType = await findPictureType(bytes, named);
  if (!mimeType) throw new Error('The picture is no PNG, JPEG, GIF or WebP');
  const { imageSize } = await import('image-size');
  const { width, height } = imageSize(bytes);
  const size = `${width} x ${height} pixels`;
  if (bytes.length > MAX_BYTES || Math.max(width, height) > MAX_SIDE) {
    throw new Error(
      `The picture is too large (${bytes.length} bytes, ${size}); make a copy of at most ${MAX_BYTES} bytes and ${MAX_SIDE} pixels on a side`,
    );
  }
  return { data: bytes.toString('base64'), mimeType, size };
}

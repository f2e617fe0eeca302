/** What models take; an SVG or a TIFF is for them a file like any other. */
const TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

/** Claude takes 5 MB in Base64 and, once a request has more than 20 pictures, this many pixels on a side. */
const MAX_BYTES = 3_750_000;
const MAX_SIDE = 2_000;

export interface ModelPicture {
  data: string;
  mimeType: string;
  /** In words. */
  size: string;
}

export const isModelPicture = (mediaType: string) => TYPES.includes(mediaType);

/** The picture as every provider takes it, so a large one is shrunk. Throws what is wrong with one that cannot be. */
export async function toModelPicture(bytes: Buffer): Promise<ModelPicture> {
  // Pictures from the web often have another format's ending, and models refuse one that is called what it is not.
  const { fileTypeFromBuffer } = await import('file-type');
  const mimeType = (await fileTypeFromBuffer(bytes))?.mime.replace('apng', 'png');
  if (!mimeType || !isModelPicture(mimeType)) throw new Error('The picture is no PNG, JPEG, GIF or WebP');
  const { imageSize } = await import('image-size');
  const { width, height } = imageSize(bytes);
  const size = `${width} x ${height} pixels`;
  if (bytes.length <= MAX_BYTES && Math.max(width, height) <= MAX_SIDE) {
    return { data: bytes.toString('base64'), mimeType, size };
  }
  const small = await shrink(bytes);
  return { ...small, size: `${size}, shrunk to ${small.size}` };
}

async function shrink(bytes: Buffer): Promise<ModelPicture> {
  const { default: sharp } = await import('sharp');
  // Many phones and editors write what it would else refuse, though every viewer shows it.
  const fitting = sharp(bytes, { failOn: 'none' })
    .autoOrient()
    .resize({ width: MAX_SIDE, height: MAX_SIDE, fit: 'inside', withoutEnlargement: true });
  let made = await fitting.clone().toBuffer({ resolveWithObject: true });
  // A photo that was saved as a PNG stays large.
  if (made.data.length > MAX_BYTES) {
    made = await fitting.flatten({ background: 'white' }).jpeg().toBuffer({ resolveWithObject: true });
  }
  const { format, width, height } = made.info;
  return { data: made.data.toString('base64'), mimeType: `image/${format}`, size: `${width} x ${height}` };
}

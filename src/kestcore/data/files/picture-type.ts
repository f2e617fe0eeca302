/** What models take; an SVG or a TIFF is for them a file like any other. */
const TYPES = ['image/png', 'image/jpeg', 'image/gif', 'image/webp'];

export const isModelPicture = (mediaType: string) => TYPES.includes(mediaType);

/** Pictures from the web often have another format's ending, and models refuse one that is called what it is not. */
export async function findPictureType(bytes: Uint8Array, named: string): Promise<string | undefined> {
  const { fileTypeFromBuffer } = await import('file-type');
  const found = (await fileTypeFromBuffer(bytes))?.mime.replace('apng', 'png') ?? named;
  return isModelPicture(found) ? found : undefined;
}

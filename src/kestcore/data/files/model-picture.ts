import type { Metadata } from 'sharp';

/** What every model takes. Some take no WebP, others no GIF, or none that moves. */
const FORMATS = ['png', 'jpeg'];

/** Claude takes 5 MB in Base64 and, once a request has more than 20 pictures, this many pixels on a side. */
const MAX_BYTES = 3_750_000;
const MAX_SIDE = 2_000;
/** Claude takes 32 MB in a request, and the rest of the conversation needs room, too. */
const MAX_BYTES_OF_ALL = 15_000_000;

/** Mistral takes no more pictures in a request. */
const MAX_PIECES = 8;
/** Height by width of a piece that models see without shrinking it much. */
const PIECE_ASPECT = 1.6;
/** A line of text that one piece cuts in two is whole in the next. */
const OVERLAP = 1.04;

export interface ModelPictures {
  pictures: { data: string; mimeType: string }[];
  /** In words. */
  size: string;
  /** The model sees less of it than the user. */
  isReduced: boolean;
}

interface Region {
  top: number;
  height: number;
}

/** An SVG is text to models, which they read better than they see it. */
export const isPicture = (mediaType: string) => mediaType.startsWith('image/') && mediaType !== 'image/svg+xml';

/**
 * The picture as every provider takes it: upright, since models do not read how the camera was held, whole, and no
 * larger than it may be as one of `count`. A long screenshot comes in pieces, as nobody could read it shrunk. Throws
 * when it cannot be opened.
 */
export async function toModelPictures(bytes: Buffer, count = 1): Promise<ModelPictures> {
  const { default: sharp } = await import('sharp');
  // Many phones and editors write what it would else refuse, though every viewer shows it.
  const source = sharp(bytes, { failOn: 'none' });
  const tiny = sharp(bytes, { failOn: 'truncated' }).resize(16).raw();
  const [found, whole] = await Promise.allSettled([source.metadata(), tiny.toBuffer()]);
  const isWhole = whole.status === 'fulfilled';
  // The missing part of a JPEG is grey. That of another picture would be whatever lay in the memory.
  if (found.status === 'rejected' || (!isWhole && found.value.format !== 'jpeg')) {
    throw new Error('The picture is damaged, or no PNG, JPEG, GIF, WebP, AVIF or TIFF');
  }

  const { format, hasAlpha, orientation = 1, pages = 1, autoOrient } = found.value;
  const { width, height } = autoOrient;
  const regions = divide(autoOrient);
  const maxBytes = Math.min(MAX_BYTES, MAX_BYTES_OF_ALL / count / regions.length);
  const size = `${width} x ${height} pixels`;
  const isSmall = Math.max(width, height) <= MAX_SIDE && bytes.length <= maxBytes;
  // Providers refuse half a download, and some agents would send it again with every later message.
  if (isSmall && isWhole && orientation === 1 && FORMATS.includes(format)) {
    return { pictures: [{ data: bytes.toString('base64'), mimeType: `image/${format}` }], size, isReduced: false };
  }

  // Photos would be many times larger as a PNG, and each later message of the conversation sends them again.
  const isPhoto = ['jpeg', 'webp', 'heif'].includes(format) && !hasAlpha;
  // Opened once for all pieces: of a large picture that takes seconds, and hundreds of megabytes.
  const scale = Math.min(1, MAX_SIDE / Math.max(width, ...regions.map((region) => region.height)));
  const shrink = (side: number) => Math.max(1, Math.round(side * scale));
  const { data: pixels, info: shown } = await source
    .autoOrient()
    .resize(shrink(width), shrink(height), { fit: 'fill' })
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Not all that is told of them: it also says, wrongly, that the transparency is worked into the colours.
  const raw = { width: shown.width, height: shown.height, channels: shown.channels };

  async function draw({ top, height }: Region) {
    const place = { left: 0, top: Math.floor(top * scale), width: shown.width, height: shrink(height) };
    const part = sharp(pixels, { raw }).extract(place);
    const made = await part
      .clone()
      .toFormat(isPhoto ? 'jpeg' : 'png')
      .toBuffer({ resolveWithObject: true });
    if (made.data.length <= maxBytes) return made;
    // A photo that was saved as a PNG stays large.
    return part.flatten({ background: 'white' }).jpeg().toBuffer({ resolveWithObject: true });
  }

  const drawn = await Promise.all(regions.map(draw));
  const [first] = drawn;
  const shownSize = `${first?.info.width} x ${first?.info.height} pixels`;
  const notes = [
    !isWhole && 'damaged, so that a part may be missing',
    pages > 1 && `the first of ${pages}`,
    drawn.length > 1 && `in ${drawn.length} pieces from top to bottom, which overlap a little`,
    shownSize !== size && `shown as ${shownSize}`,
  ].filter(Boolean);
  return {
    pictures: drawn.map(({ data, info }) => ({ data: data.toString('base64'), mimeType: `image/${info.format}` })),
    size: [size, ...notes].join(', '),
    isReduced: notes.length > 0,
  };
}

function divide({ width, height }: Metadata['autoOrient']): Region[] {
  if (height <= MAX_SIDE || height < 3 * width) return [{ top: 0, height }];
  const count = Math.min(MAX_PIECES, Math.ceil(height / (PIECE_ASPECT * Math.min(width, MAX_SIDE))));
  const pieceHeight = Math.ceil((OVERLAP * height) / count);
  return Array.from({ length: count }, (_, index) => ({
    top: Math.floor((index * (height - pieceHeight)) / (count - 1)),
    height: pieceHeight,
  }));
}

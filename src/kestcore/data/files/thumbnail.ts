import { RawAnswer } from '../../base/http/route.ts';
import { readWhole, statRegularFile } from './content.ts';

/** A file this small is its own thumbnail. */
const SMALL_BYTES = 200_000;
/** Twice the side that it has in the window, for fine displays. */
const SIDE = 200;

/**
 * A small copy of a picture, since a window stands still for seconds while it draws many whole photos. Nothing when the
 * file is small anyway, or only a browser can draw it.
 */
export async function drawThumbnail(path: string): Promise<RawAnswer | undefined> {
  const { size } = await statRegularFile(path);
  if (size <= SMALL_BYTES) return undefined;
  const bytes = await shrink(path).catch(() => undefined);
  return (
    bytes &&
    new RawAnswer(
      (response) =>
        void response
          .writeHead(200, {
            'content-type': 'image/webp',
            'content-length': bytes.length,
            'cache-control': 'no-store',
          })
          .end(bytes),
    )
  );
}

async function shrink(path: string): Promise<Buffer> {
  const { default: sharp } = await import('sharp');
  // Given only the path, the library maps the file, and our process ends when somebody cuts that meanwhile.
  const picture = sharp(await readWhole(path), { failOn: 'truncated' });
  return picture.autoOrient().resize(SIDE, SIDE, { fit: 'outside' }).webp().toBuffer();
}

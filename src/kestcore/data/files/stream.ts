import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import { RawAnswer } from '../../base/http/route.ts';
import { statRegularFile } from './content.ts';
import { mediaTypeOf } from './media-types.ts';

/** The bytes of a file, or the one range of them that a player asks for. */
export async function streamFile(path: string, rangeHeader: string | undefined): Promise<RawAnswer> {
  const { size } = await statRegularFile(path);
  const range = readRange(rangeHeader, size);
  const mediaType = mediaTypeOf(path);
  const headers = {
    'content-type': mediaType,
    'accept-ranges': 'bytes',
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    // The file shares the windows' origin, so a script in it must not run. The PDF viewer refuses a sandbox.
    ...(mediaType !== 'application/pdf' && { 'content-security-policy': 'sandbox' }),
  };
  if (range && range.start > range.end) {
    return new RawAnswer((response) => void response.writeHead(416, { 'content-range': `bytes */${size}` }).end());
  }
  if (size === 0) return new RawAnswer((response) => void response.writeHead(200, headers).end());

  const { start, end } = range ?? { start: 0, end: size - 1 };
  const length = end - start + 1;
  const file = await open(path);
  return new RawAnswer(async (response) => {
    response.writeHead(range ? 206 : 200, {
      ...headers,
      'content-length': length,
      ...(range && { 'content-range': `bytes ${start}-${end}/${size}` }),
    });
    const source = file.createReadStream({ start, end });
    await pipeline(source, response, { end: false });
    // Of a file that was cut meanwhile a browser would wait for the rest, and it has only six connections.
    if (source.bytesRead < length) response.destroy();
    else response.end();
  });
}

/** Nothing for a header that is not one range of bytes, which a server may answer with the whole file. */
function readRange(header: string | undefined, size: number): { start: number; end: number } | undefined {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (first) return { start: Number(first), end: Math.min(last ? Number(last) : size, size - 1) };
  return last ? { start: Math.max(0, size - Number(last)), end: size - 1 } : undefined;
}

import { errorMessage } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';
import { toDataUrl } from './content.ts';

const MAX_IMAGE_BYTES = 10 * 1024 * 1024;
const FETCH_LIMIT_MS = 30_000;

/** Gives the picture as a data URL. */
export async function fetchRemoteImage(url: string, signal: AbortSignal): Promise<string> {
  try {
    return await download(url, AbortSignal.any([signal, AbortSignal.timeout(FETCH_LIMIT_MS)]));
  } catch (cause) {
    if (cause instanceof ApiError) throw cause;
    throw new ApiError('BAD_GATEWAY', `The image could not be fetched: ${errorMessage(cause)}`, { cause });
  }
}

async function download(url: string, signal: AbortSignal): Promise<string> {
  const response = await fetch(url, { signal });
  const mediaType = /^image\/[\w.+-]+/.exec(response.headers.get('content-type')?.toLowerCase() ?? '')?.[0];
  if (!response.ok || !mediaType) {
    await response.body?.cancel();
    throw new Error(response.ok ? 'the address does not lead to an image' : `the server answered ${response.status}`);
  }

  const chunks: Uint8Array[] = [];
  let sizeBytes = 0;
  for await (const chunk of response.body ?? []) {
    sizeBytes += chunk.length;
    if (sizeBytes > MAX_IMAGE_BYTES) throw new ApiError('PAYLOAD_TOO_LARGE', 'The image is too large');
    chunks.push(chunk);
  }
  return toDataUrl(Buffer.concat(chunks), mediaType);
}

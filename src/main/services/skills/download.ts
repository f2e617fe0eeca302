/*
 * Downloads bytes within limits on time, requests and size. Redirects are followed by hand, so
 * that each address is checked before it is requested.
 */
import { MarketError } from './error.ts';
import { isAllowedDownload, type MarketSettings } from './settings.ts';

const TIMEOUT_MS = 25_000;
const MAX_REQUESTS = 5;
const REDIRECTS = [301, 302, 303, 307, 308];
const ANSWER_CAP_BYTES = 2 * 1024 ** 2;

export async function fetchMarketBytes(settings: MarketSettings, address: URL, capBytes = ANSWER_CAP_BYTES) {
  // One signal serves the whole chain and the reading of the body, so a redirect does not restart
  // the 25 seconds.
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  let url = address;
  for (let count = 0; count < MAX_REQUESTS; count++) {
    if (!isAllowedDownload(url, settings)) throw new MarketError('invalid');
    const response = await fetch(url, { redirect: 'manual', signal });
    if (response.ok) return readCapped(response, capBytes);
    await response.body?.cancel();
    const location = REDIRECTS.includes(response.status) && response.headers.get('location');
    if (!location) break;
    url = new URL(location, url);
  }
  throw new MarketError('network');
}

async function readCapped({ body, headers }: Response, capBytes: number): Promise<Buffer> {
  // A missing content-length counts as 0 and passes, which is why the chunks are counted below as
  // well.
  if (!body || Number(headers.get('content-length')) > capBytes) {
    await body?.cancel();
    throw new MarketError('invalid');
  }
  const chunks: Uint8Array[] = [];
  let sizeBytes = 0;
  for await (const chunk of body) {
    sizeBytes += chunk.length;
    if (sizeBytes > capBytes) throw new MarketError('invalid');
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}

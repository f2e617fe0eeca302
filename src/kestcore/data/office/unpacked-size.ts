import { fromBufferPromise } from 'yauzl';

/** How much a document may grow while it is unpacked. Pictures and films in it hardly grow at all. */
const MAX_GROWTH_BYTES = 256 * 1024 * 1024;

/**
 * A small file can unpack to more than the machine has memory. It may state any size, so its parts are unpacked here
 * once, piece by piece, and forgotten. Throws when that fails.
 */
export async function isTooLargeUnpacked(document: Buffer): Promise<boolean> {
  const zip = await fromBufferPromise(document, { decodeStrings: false, validateEntrySizes: false });
  let growthBytes = 0;
  for await (const entry of zip.eachEntry()) {
    growthBytes -= entry.compressedSize;
    for await (const piece of await zip.openReadStreamPromise(entry)) {
      growthBytes += piece.length;
      if (growthBytes > MAX_GROWTH_BYTES) return true;
    }
  }
  return false;
}

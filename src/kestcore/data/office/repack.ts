import { buffer } from 'node:stream/consumers';
import { fromBufferPromise } from 'yauzl';
import { ZipFile } from 'yazl';

/** How much a document may grow while it is unpacked. Pictures and films in it hardly grow at all. */
const MAX_GROWTH_BYTES = 256 * 1024 * 1024;

/**
 * The document with its parts unpacked; nothing when they are too large for the machine. No figure in the file is
 * believed: what is counted is what comes out, and the library that draws it, which may find other parts in the same
 * file, gets only these. Throws when it is no document.
 */
export async function repackDocument(document: Buffer, shorten = (part: Buffer) => part): Promise<Buffer | undefined> {
  const packed = await fromBufferPromise(document, { validateEntrySizes: false });
  const unpacked = new ZipFile();
  let leftBytes = document.length + MAX_GROWTH_BYTES;
  for await (const entry of packed.eachEntry()) {
    const pieces: Buffer[] = [];
    for await (const piece of await packed.openReadStreamPromise(entry)) {
      leftBytes -= piece.length;
      if (leftBytes < 0) return undefined;
      pieces.push(piece);
    }
    if (entry.fileName.endsWith('/')) continue;
    unpacked.addBuffer(shorten(Buffer.concat(pieces)), entry.fileName, { compress: false });
  }
  unpacked.end();
  return buffer(unpacked.outputStream);
}

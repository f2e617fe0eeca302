import { buffer } from 'node:stream/consumers';
import { inflateRawSync } from 'node:zlib';
import { fromBufferPromise } from 'yauzl';
import { ZipFile } from 'yazl';
import { hasErrorCode } from '../../../common/values.ts';
import { ApiError } from '../../base/errors.ts';

const MEGABYTE = 1024 * 1024;
/** How much a document may grow while it is unpacked. Pictures and films in it hardly grow at all. */
const MAX_GROWTH_BYTES = 256 * MEGABYTE;
/** The same of what is left for the library to read, where a tag costs it as much as this many letters. */
const MAX_READ_GROWTH_BYTES = 160 * MEGABYTE;
const LETTERS_PER_TAG = 20;
const TAG_START = 0x3c;
const DEFLATED = 8;

/**
 * The document with its parts unpacked. No figure in the file is believed: what is counted is what comes out, and the
 * library that draws it, which may find other parts in the same file, gets only these. Throws when it is no document,
 * or too large for the machine. It belongs in a worker, which it keeps busy.
 */
export async function repackDocument(document: Buffer, shorten = (part: Buffer) => part): Promise<Buffer> {
  const packed = await fromBufferPromise(document, { validateEntrySizes: false });
  const unpacked = new ZipFile();
  let leftBytes = document.length + MAX_GROWTH_BYTES;
  let leftToRead = document.length + MAX_READ_GROWTH_BYTES;
  for await (const entry of packed.eachEntry()) {
    const content = await buffer(await packed.openReadStreamPromise(entry, { decodeFileData: false }));
    const part = entry.compressionMethod === DEFLATED ? inflate(content, leftBytes) : content;
    // Entries may share their content, so that reading them costs more than what they hold.
    leftBytes -= Math.max(content.length, part.length);
    if (leftBytes < 0) refuse();
    if (entry.fileName.endsWith('/')) continue;
    const shortened = shorten(part);
    leftToRead -= shortened.length + LETTERS_PER_TAG * countTags(shortened);
    if (leftToRead < 0) refuse();
    unpacked.addBuffer(shortened, entry.fileName, { compress: false });
  }
  unpacked.end();
  return buffer(unpacked.outputStream);
}

function inflate(content: Buffer, maxOutputLength: number): Buffer {
  try {
    return inflateRawSync(content, { maxOutputLength, chunkSize: 1024 * 1024 });
  } catch (error) {
    if (hasErrorCode(error, 'ERR_BUFFER_TOO_LARGE')) refuse();
    throw error;
  }
}

function countTags(part: Buffer): number {
  let count = 0;
  // Three times as fast as an iterator, of which a large document feels something.
  for (let index = 0; index < part.length; index += 1) if (part[index] === TAG_START) count += 1;
  return count;
}

function refuse(): never {
  throw new ApiError('PAYLOAD_TOO_LARGE', 'It grows too large when unpacked');
}

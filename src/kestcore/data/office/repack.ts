import { buffer } from 'node:stream/consumers';
import { inflateRawSync } from 'node:zlib';
import { hex as findSign } from 'dingbat-to-unicode';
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
const LEAST_PIECE_BYTES = 64 * 1024;
const ARCHIVE_END = { signature: 'PK\x05\x06', length: 22, commentLengthAt: 20 };

/** Excel's dates and times for China, Japan and Korea: it writes no format for them, only these numbers. */
const EAST_ASIAN_FORMATS = [
  // Excel's usual date, which is written as the reader's country does. Each of the countries has another one.
  ...[27, 28, 29, 30, 36, 50, 51, 52, 53, 54, 57, 58].map((id) => [id, 'm/d/yy']),
  [31, 'yyyy&quot;&#24180;&quot;m&quot;&#26376;&quot;d&quot;&#26085;&quot;'],
  [32, 'h:mm'],
  [33, 'h:mm:ss'],
  // A time in one country, a date in another.
  ...[34, 35, 55, 56].map((id) => [id, '[&lt;1]h:mm:ss;yyyy/mm/dd']),
].map(([id, code]) => `<numFmt numFmtId="${id}" formatCode="${code}"/>`);

/** Takes a paragraph of Word out of its list, also where its style puts it into one. */
export const NO_LIST = '<w:numPr><w:ilvl w:val="0"/><w:numId w:val="0"/></w:numPr>';

/** The likest signs that common fonts have. Without one, a ticked box would look like an empty one. */
const COMMON_SIGNS: Record<string, string> = {
  ...{ '🗹': '☑', '🗷': '☒', '🞎': '☐', '🞏': '☐', '🞐': '☐', '🗸': '✓', '🗶': '✗' },
  ...{ '🡨': '←', '🡪': '→', '🡩': '↑', '🡫': '↓', '🡺': '➔' },
};

/**
 * What the programs that people use open as it is, and our libraries do not. A part may have a hundred megabytes, so
 * no pattern looks further than to the end of a tag, or a few of them.
 */
const REPAIRS: readonly { parts: RegExp; repair(xml: string): string }[] = [
  {
    // Passed over with all in them, in some places or everywhere: what was added or moved while changes were tracked,
    // content controls (as around the rows of a form), custom XML, simple fields (names in a form letter, numbers of
    // captions), words with their pronunciation, and text boxes with round corners. So the tags go, and their content
    // stays. Signs of Wingdings and Symbol are written as such, since few machines have these fonts.
    parts: /^word\/[^/]+\.xml$/,
    repair: (xml) =>
      xml
        .replace(/<\/?w:(?:ins|moveTo|sdt|sdtContent|customXml|smartTag|fldSimple|rubyBase|dir|bdo)\b[^<>]*>/g, '')
        .replaceAll('<w:ruby>', '</w:r>')
        .replaceAll('</w:ruby>', '<w:r>')
        .replace(/<w:sym w:font="([^"]*)" w:char="F0(\w\w)"\/>/gi, (tag, font: string, code: string) => {
          const { string: sign } = findSign(font, code) ?? {};
          return sign ? `<w:t>&#${(COMMON_SIGNS[sign] ?? sign).codePointAt(0)};</w:t>` : tag;
        })
        .replace(/(<\/?v:)roundrect\b/g, '$1rect'),
  },
  {
    // A clause that was deleted or moved away while changes were tracked would leave its number behind, and those after
    // it would have wrong ones.
    parts: /^word\/document\.xml$/,
    repair: (xml) =>
      xml.replace(/<w:pPr>(.{0,4000}?)<\/w:pPr>/gs, (settings, content: string) =>
        /<w:(?:del|moveFrom)\b/.test(content)
          ? `<w:pPr>${NO_LIST}${content.replace(/<w:numPr>.*?<\/w:numPr>/s, '')}</w:pPr>`
          : settings,
      ),
  },
  {
    // A style without a name of its own would be laid on everything.
    parts: /^word\/styles\.xml$/,
    repair: (xml) => xml.replace(/<w:style(?=[\s>])(?![^<>]*\sw:styleId=)/g, '$& w:styleId="unnamed"'),
  },
  {
    // The colour of a table's heading is looked for one level deeper, and its white letters stood on white.
    parts: /^ppt\/tableStyles\.xml$/,
    repair: (xml) => xml.replace(/(?<=a:tcBdr\/?>)<a:fillRef\b.{0,500}?<\/a:fillRef>/g, '<a:fill>$&</a:fill>'),
  },
  {
    // Exporting programs leave out the addresses of cells. Without a row's first one, no other can be told.
    parts: /^xl\/worksheets\/[^/]+\.xml$/,
    repair(xml) {
      let row = 0;
      const rowStart = /<(\w+:)?row\b([^<>]*)>(\s*<\1c\b(?![^<>]*\sr=))?/g;
      return xml.replace(rowStart, (tag, _prefix, attributes: string, cell?: string) => {
        row = Number(/\sr="(\d+)"/.exec(attributes)?.[1] ?? row + 1);
        return cell ? `${tag} r="A${row}"` : tag;
      });
    },
  },
  {
    // The formats that Excel leaves out come first, so that the file's own win.
    parts: /^xl\/styles\.xml$/,
    repair: (xml) =>
      xml.replace(/<(?:\w+:)?styleSheet\b[^<>]*>/, `$&<numFmts>${EAST_ASIAN_FORMATS.join('')}</numFmts>`),
  },
];

/**
 * The document with its parts unpacked and repaired. No figure in the file is believed: what is counted is what comes
 * out, and the library that draws it, which may find other parts in the same file, gets only these. Throws when it is no
 * document, or too large for the machine. It belongs in a worker, which it keeps busy.
 */
export async function repackDocument(document: Buffer, shorten = (part: Buffer) => part): Promise<Buffer> {
  const packed = await fromBufferPromise(cutTail(document), { validateEntrySizes: false });
  const unpacked = new ZipFile();
  let leftBytes = document.length + MAX_GROWTH_BYTES;
  let leftToRead = document.length + MAX_READ_GROWTH_BYTES;
  for await (const entry of packed.eachEntry()) {
    const content = await buffer(await packed.openReadStreamPromise(entry, { decodeFileData: false }));
    const part = entry.compressionMethod === DEFLATED ? inflate(content, entry.uncompressedSize, leftBytes) : content;
    // Entries may share their content, so that reading them costs more than what they hold.
    leftBytes -= Math.max(content.length, part.length);
    if (leftBytes < 0) refuse();
    if (entry.fileName.endsWith('/')) continue;
    const shortened = shorten(part);
    leftToRead -= shortened.length + LETTERS_PER_TAG * countTags(shortened);
    if (leftToRead < 0) refuse();
    unpacked.addBuffer(repairPart(entry.fileName, shortened), entry.fileName, { compress: false });
  }
  unpacked.end();
  return buffer(unpacked.outputStream);
}

/** With a single byte behind its end, as some programs leave it, the archive would be refused. */
function cutTail(document: Buffer): Buffer {
  const { signature, length, commentLengthAt } = ARCHIVE_END;
  const at = document.lastIndexOf(signature, undefined, 'latin1');
  if (at < 0 || at + length > document.length) return document;
  return document.subarray(0, at + length + document.readUInt16LE(at + commentLengthAt));
}

function repairPart(name: string, part: Buffer): Buffer {
  const repairs = REPAIRS.filter(({ parts }) => parts.test(name));
  if (repairs.length === 0) return part;
  // All that is looked for is ASCII, and one byte a letter keeps the others as they are.
  const xml = part.toString('latin1');
  const repaired = repairs.reduce((text, { repair }) => repair(text), xml);
  return repaired === xml ? part : Buffer.from(repaired, 'latin1');
}

function inflate(content: Buffer, expectedLength: number, maxOutputLength: number): Buffer {
  // In one piece, a large part takes half the time. If the file gives a wrong length, there are more pieces.
  const chunkSize = Math.max(Math.min(expectedLength, maxOutputLength) + 1, LEAST_PIECE_BYTES);
  try {
    return inflateRawSync(content, { maxOutputLength, chunkSize });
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

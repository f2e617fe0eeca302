import { isUtf8 } from 'node:buffer';
import { ApiError } from '../../base/errors.ts';

const UTF_8 = 'UTF-8';
const WESTERN = 'Windows-1252';
/** What spreadsheets and editors on Windows still write. */
const LATIN_OR_ASIAN = [
  ...[WESTERN, 'Windows-1250', 'Windows-1254', 'Windows-1257'],
  ...['CP932', 'CP949', 'GB18030', 'Big5'],
];
/** Cyrillic, Greek, Hebrew and Arabic: no word of theirs holds a plain letter. */
const OTHER_ALPHABETS = ['Windows-1251', 'Windows-1253', 'Windows-1255', 'Windows-1256'];
const WORD_BEYOND_ASCII = /[a-z]*[\x80-\xff][a-z\x80-\xff]*/gi;
const UTF_8_LETTER = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}/g;
/** Behind the second byte of a letter, which may look like plain ASCII. */
const PLAIN_PASSAGE = /(?<=^|[\x80-\xff][^\x80-\xff])[^\x80-\xff]{2,}/g;
/** A lone "è" or "å" stands in a text of many languages, and so does all that is plain ASCII in a program. */
const TELLING_LETTER = /[a-z\x80-\xff][\x80-\xff]|[\x80-\xff][a-z]/i;
/** A guess that is less sure than this is no better than the commonest one. */
const MIN_CONFIDENCE = 0.01;

/** On both sides of the first letter that is not plain ASCII. The whole of a large log would take seconds. */
const SAMPLE_BYTES = 64 * 1024;

/** Marks at the start of a text belong to it, so that they are still there when it is written back. */
const KEEPING_MARKS = { stripBOM: false };

const DAMAGED_LETTER = '\ufffd';

export interface EncodedText {
  text: string;
  encoding: string;
  /** It was cut within a letter, or holds several encodings: such letters are shown as "�". */
  isDamaged?: boolean;
}

/** Nothing for what is no text. */
export async function decodeText(bytes: Buffer): Promise<EncodedText | undefined> {
  const mark = bytes.toString('hex', 0, 2);
  const isUtf16 = mark === 'fffe' || mark === 'feff';
  if (!isUtf16 && bytes.includes(0)) return undefined;
  if (isUtf8(bytes)) return { text: bytes.toString('utf8'), encoding: UTF_8 };
  const encoding = isUtf16 ? (mark === 'fffe' ? 'UTF-16LE' : 'UTF-16BE') : await guessEncoding(bytes);
  const { default: iconv } = await import('iconv-lite');
  const text = iconv.decode(bytes, encoding, KEEPING_MARKS);
  if (isUtf16 || !text.includes(DAMAGED_LETTER)) return { text, encoding };
  // Packed files are full of signs that no text holds.
  if (bytes.some((byte) => byte < 7 || (byte > 13 && byte < 26))) return undefined;
  // Which other encoding it may be is hard to tell, and whole words of wrong letters would be worse than gaps.
  return { text: bytes.toString('utf8'), encoding: UTF_8, isDamaged: true };
}

/**
 * The bytes of `text` for the file that held `old`. Refuses signs that its encoding lacks: they would turn into question
 * marks.
 */
export async function encodeText(text: string, old?: Omit<EncodedText, 'text'>): Promise<Buffer> {
  const encoding = old?.encoding ?? UTF_8;
  if (old?.isDamaged && text.includes(DAMAGED_LETTER)) {
    throw new ApiError(
      'BAD_REQUEST',
      `Some letters in the file are damaged and shown as "${DAMAGED_LETTER}". A save would lose them: replace them first`,
    );
  }
  if (encoding === UTF_8) return Buffer.from(text);
  const { default: iconv } = await import('iconv-lite');
  // Without its mark, nobody could tell it from a packed file any more.
  if (encoding.startsWith('UTF-16')) return iconv.encode(text.replace(/^\uFEFF/, ''), encoding, { addBOM: true });
  const survives = (piece: string) => iconv.decode(iconv.encode(piece, encoding), encoding, KEEPING_MARKS) === piece;
  if (!survives(text)) {
    const lost = [...text].find((sign) => !survives(sign));
    throw new ApiError(
      'BAD_REQUEST',
      `The file is encoded in ${encoding}, which has no "${lost}". Do without it, or convert the file first`,
    );
  }
  return iconv.encode(text, encoding);
}

async function guessEncoding(bytes: Buffer): Promise<string> {
  const { detectAll } = await import('jschardet');
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(Math.max(0, first - SAMPLE_BYTES), first + SAMPLE_BYTES);
  const letters = sample.toString('latin1');
  const ofUtf8 = letters.match(UTF_8_LETTER)?.join('') ?? '';
  if (ofUtf8.length > letters.replace(/[^\x80-\xff]/g, '').length / 2) return UTF_8;
  const words = letters.match(WORD_BEYOND_ASCII) ?? [];
  const isOther = words.filter((word) => /^[\x80-\xff]{2,}$/.test(word)).length > words.length / 2;
  const detectEncodings = isOther ? [...LATIN_OR_ASIAN, ...OTHER_ALPHABETS] : LATIN_OR_ASIAN;
  const isForeign = words.filter((word) => /[\x80-\xff]{2}/.test(word)).length > words.length / 2;
  const telling = isForeign
    ? letters.replace(PLAIN_PASSAGE, '\n')
    : letters
        .split(/[\t\n\r ]+/)
        .filter((piece) => TELLING_LETTER.test(piece))
        .join('\n');
  if (!telling) return WESTERN;
  const guesses = detectAll(Buffer.from(telling, 'latin1'), { detectEncodings, minimumThreshold: MIN_CONFIDENCE });
  const [best] = guesses;
  const western = guesses.find(({ encoding }) => encoding === WESTERN);
  // A few words are too little to tell the neighbours of the commonest one from it.
  const isClear = best && best.confidence > 2 * (western?.confidence ?? 0);
  return (isClear && best.encoding) || WESTERN;
}

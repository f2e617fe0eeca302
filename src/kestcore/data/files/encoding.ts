import { isUtf8 } from 'node:buffer';
import { ApiError } from '../../base/errors.ts';

const UTF_8 = 'UTF-8';
const WESTERN = 'Windows-1252';
/** Texts of all languages hold names and words from Western Europe. */
const WESTERN_NAMES = 'éáúóâíöüäñèçåøëïôêàæîãœßòû';
/**
 * What languages have beyond the plain letters, the commonest first, by the encodings that spreadsheets and editors on
 * Windows still write. "è" in one is "č" in the next: only the letters beside it can tell.
 */
const LANGUAGES = {
  [WESTERN]: [
    ...[WESTERN_NAMES, 'üäößé', 'éàèêôîâçûùïœë', 'óáíúéñüºª', 'óéàíèòçúïü', 'ãçáíéóõúêâàôüºª', 'èàòùéìçî'],
    ...['éëïóèöü', 'äöåéæø', 'æøåéòôöä', 'äöåéšž', 'ðáíæóöúþýé'],
  ],
  'Windows-1250': ['íářčéýžěšůúňóťď', 'łżąśęóćńź', 'áíéúčýťžšľôäňóďĺŕ', 'áéíóőöüúű', 'čšžćđ', 'ăţşîâ'],
  'Windows-1254': ['ışçüğiöâîû'],
  'Windows-1257': ['šėųąįžūčę', 'āēīšūļņķžģč', 'äõüöšž'],
};
/** A letter is as odd as its place in a language's list, and this odd when it isn't there. */
const ODDNESS_OF_STRANGERS = 30;
const ODDNESS_OF_NAMES = 5;
/** For all encodings but the commonest one: a letter or two are too little to tell them from it. */
const HANDICAP = 4;
/** What is odder than this on average is in none of these languages. */
const MAX_ODDNESS = 9;

/** As the commonest encoding shows them. */
const LETTERS_BEYOND_ASCII = [
  /[À-ÖØ-öø-ÿ\x81\x83\x8a\x8c-\x90\x9a\x9c-\x9f]/,
  // A sign is a letter in another encoding only within a word: "³" may be "ł", but not in "ft³", nor "£" in "£m".
  /(?<=[a-zÀ-ÿ])[£¥ª¯³¹º¼¾¿](?=[a-zÀ-ÿ])/,
  // Halves of Asian letters.
  /[¢-¦¨ª¬¯-³µ¶¸-º¼-¾](?=[À-ÿ])|(?<=[\x80-\xff])[¤¦¨¬¶¸]/,
];
const LETTER_BEYOND_ASCII = new RegExp(LETTERS_BEYOND_ASCII.map(({ source }) => source).join('|'), 'gi');

const ASIAN = ['CP932', 'CP949', 'GB18030', 'Big5'];
const CYRILLIC_AND_GREEK = ['Windows-1251', 'Windows-1253'];
/** With the Cyrillic of Windows' command line, Hebrew and Arabic. No word of theirs holds a plain letter. */
const OTHER_ALPHABETS = [...CYRILLIC_AND_GREEK, 'IBM866', 'Windows-1255', 'Windows-1256'];
const UTF_8_LETTER = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}/g;
/**
 * Half-width kana, in which banks and address lists spell names. Other alphabets have signs in the place of these, which
 * stand alone, or in a line of the same. "·" stands between letters, as in "Н·М", and "¦" in tables: both are left out.
 */
const KANA = /(?<=[\xa6-\xdf])([§©¬-®°±´-¶½])(?!\1)(?=[\xa6-\xdf])/g;
/** Of Cyrillic and Greek. Fewer in a row are often halves of Asian letters. */
const CAPITALS = /[À-ß]{5,}/g;
/** What stands beside a letter without a space: „ … ‘ ’ “ ” • – — « » */
const PUNCTUATION = /[\x84\x85\x91-\x97\xa0«»]/g;
/** Behind the second byte of a letter, which may look like plain ASCII. */
const PLAIN_PASSAGE = /(?<=^|[\x80-\xff][^\x80-\xff])[^\x80-\xff]{2,}/g;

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
  const first = bytes.findIndex((byte) => byte > 0x7f);
  const sample = bytes.subarray(Math.max(0, first - SAMPLE_BYTES), first + SAMPLE_BYTES);
  const text = sample.toString('latin1');
  const beyondAscii = text.replace(/[^\x80-\xff]/g, '').length;
  const shareOf = (pattern: RegExp) => (text.match(pattern)?.join('').length ?? 0) / beyondAscii;
  if (shareOf(UTF_8_LETTER) > 0.5) return UTF_8;

  // A single letter tells nothing: "É." is a French initial, and "И." a Russian one.
  const isWord = (word: string) => /[À-ÿ]/.test(word) && word.replace(PUNCTUATION, '').length > 1;
  const words = text.match(/[a-z\x80-\xff]+/gi)?.filter(isWord) ?? [];
  const isOther = words.filter((word) => /^[\x80-\xff]+$/.test(word)).length > words.length / 2;
  const latin = isOther ? undefined : await guessLatin(text.match(LETTER_BEYOND_ASCII) ?? []);
  if (latin) return latin;
  const guess = await askLibrary(text, isOther);
  if (ASIAN.includes(guess) || shareOf(KANA) < 0.01) return guess;
  const { default: iconv } = await import('iconv-lite');
  // The sample may end within a letter.
  const isJapanese = !iconv.decode(sample, 'CP932').slice(0, -1).includes(DAMAGED_LETTER);
  return isJapanese ? 'CP932' : guess;
}

async function askLibrary(text: string, isOther: boolean): Promise<string> {
  const { detectAll } = await import('jschardet');
  const ask = (letters: string, encodings: readonly string[]) =>
    // Without the commonest one in its list, the library writes a warning into the log.
    detectAll(Buffer.from(letters, 'latin1'), { detectEncodings: [WESTERN, ...encodings], minimumThreshold: 0 });
  // It knows no Korean text with "€" or "®": another Korean sign stands in for them.
  const telling = text.replace(PLAIN_PASSAGE, '\n').replace(/\xa2[\xe6\xe7]/g, '\xa2\xe0');
  const guesses = ask(telling, isOther ? [...ASIAN, ...OTHER_ALPHABETS] : ASIAN);
  // It knows Cyrillic and Greek by their small letters. Of any other text it is surer as it stands.
  const small = telling.replace(CAPITALS, (capitals) => capitals.toLowerCase());
  // Greek has a letter in the place of "ò", but none in that of "Ò".
  if (isOther) guesses.push(...ask(small, text.includes('Ò') ? ['Windows-1251'] : CYRILLIC_AND_GREEK));
  const [surest] = guesses.filter(({ encoding }) => encoding !== WESTERN).sort((a, b) => b.confidence - a.confidence);
  return surest?.encoding ?? WESTERN;
}

/** The encoding in which the letters are the least odd for one of its languages, unless they are odd in all. */
async function guessLatin(letters: readonly string[]): Promise<string | undefined> {
  const { default: iconv } = await import('iconv-lite');
  const bytes = Buffer.from(letters.join(''), 'latin1');
  let best = { encoding: WESTERN, oddness: Infinity };
  for (const [encoding, languages] of Object.entries(LANGUAGES)) {
    const text = iconv.decode(bytes, encoding);
    if (text.includes(DAMAGED_LETTER)) continue;
    // The small form of "İ" is an "i" with a sign of its own.
    const small = [...text.toLowerCase().replaceAll('i\u0307', 'i')];
    for (const language of languages) {
      const rate = (letter: string) => {
        const place = language.indexOf(letter);
        if (place === -1) return ODDNESS_OF_STRANGERS;
        return language === WESTERN_NAMES ? Math.min(place, ODDNESS_OF_NAMES) : place;
      };
      const oddness = small.reduce((sum, letter) => sum + rate(letter), encoding === WESTERN ? 0 : HANDICAP);
      if (oddness < best.oddness) best = { encoding, oddness };
    }
  }
  if (best.oddness > MAX_ODDNESS * letters.length) return undefined;
  // Letters that are the same in both tell nothing, and only signs would change.
  return iconv.decode(bytes, best.encoding) === letters.join('') ? WESTERN : best.encoding;
}

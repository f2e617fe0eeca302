import { fileURLToPath } from 'node:url';
import { extractFormFields, extractTextItems, getDocumentProxy, type StructuredTextItem } from 'unpdf';

/** Without these, Chinese, Japanese and Korean letters vanish from what TeX and others write. */
const CHARACTER_MAPS = fileURLToPath(new URL('./character-maps/', import.meta.url));

const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc]/;
const RIGHT_TO_LEFT_LETTERS = new RegExp(RIGHT_TO_LEFT, 'g');
const BRACKETS = '()[]{}';

/** Shares of the font's size: a usual letter, the least between two words, and more than stands between those. */
const [LETTER_WIDTH, WORD_GAP, COLUMN_GAP] = [0.45, 0.15, 1];
/** Letters that nobody sees would be miles apart. */
const LEAST_SIZE = 4;

export async function readPdf(bytes: Buffer): Promise<string> {
  const pdf = await getDocumentProxy(bytes, { cMapUrl: CHARACTER_MAPS, cMapPacked: true }).catch((cause: unknown) => {
    if (cause instanceof Error && cause.name === 'PasswordException') throw new Error('It is protected by a password');
    throw cause;
  });
  const { items } = await extractTextItems(pdf);
  const pages = items.map((page, index) => ({ title: `[Page ${index + 1}]`, text: readPage(page) }));
  const fields = (await extractFormFields(pdf)).filter(({ value }) => value && value !== 'Off');
  if (fields.length > 0) {
    pages.push({
      title: '[Filled into the form]',
      text: fields.map(({ name, value }) => `${name}: ${value}`).join('\n'),
    });
  }
  if (!pages.some(({ text }) => text.trim())) throw new Error('It holds no text, only pictures of its pages');
  return pages.map(({ title, text }) => `${title}\n${text}\n`).join('\n');
}

function readPage(items: readonly StructuredTextItem[]): string {
  const lines: StructuredTextItem[][] = [[]];
  for (const item of items) {
    if (item.str) lines.at(-1)?.push(item);
    if (item.hasEOL) lines.push([]);
  }
  // The lines of a column of text stand one below the other, and share its edge.
  const columns: StructuredTextItem[][][] = [];
  let lastY = 0;
  for (const line of lines.filter(({ length }) => length > 0)) {
    const y = line[0]?.y ?? 0;
    if (y < lastY) columns.at(-1)?.push(line);
    else columns.push([line]);
    lastY = y;
  }
  return columns
    .flatMap((column) => {
      const edge = column.flat().reduce((least, { x }) => Math.min(least, x), Number.POSITIVE_INFINITY);
      return column.map((line) => readLine(line, edge));
    })
    .join('\n');
}

/** The text of a line, with gaps as wide as on the page, so that an empty cell moves no other into its column. */
function readLine(line: StructuredTextItem[], edge: number): string {
  const isMixed = line.some(({ str }) => RIGHT_TO_LEFT.test(str));
  const parts: string[] = [];
  let [length, end, isSpaced] = [0, edge, false];
  for (const { str, x, width, fontSize } of isMixed ? line.toSorted((a, b) => a.x - b.x) : line) {
    const size = Math.max(fontSize, LEAST_SIZE);
    if (!str.trim()) {
      isSpaced = true;
      continue;
    }
    const gap = (x - end) / size;
    const column = Math.round((x - edge) / size / LETTER_WIDTH);
    const blanks = gap > COLUMN_GAP ? Math.max(column - length, 2) : Number(isSpaced || (isMixed && gap > WORD_GAP));
    parts.push(' '.repeat(blanks), RIGHT_TO_LEFT.test(str) ? str.normalize('NFKC') : str);
    length += blanks + str.length;
    [end, isSpaced] = [x + width, false];
  }
  return (isMixed ? inReadingOrder(parts) : parts).join('').trimEnd();
}

/** Some programs write Arabic and Hebrew from left to right, in words or single letters. */
function inReadingOrder(parts: string[]): string[] {
  const text = parts.join('');
  const isRightToLeft = (text.match(RIGHT_TO_LEFT_LETTERS)?.length ?? 0) > (text.match(/[a-z]/gi)?.length ?? 0);
  const ordered = isRightToLeft ? parts.toReversed().map(mirrorBrackets) : parts;
  const signs = ordered.map((part) => (RIGHT_TO_LEFT.test(part) ? 'r' : /[\p{L}\p{N}]/u.test(part) ? 'l' : ' '));
  // What runs against the line has its parts the other way round.
  for (const { 0: run, index } of signs.join('').matchAll(isRightToLeft ? /l[l ]*l/g : /r[r ]*r/g)) {
    ordered.splice(
      index,
      run.length,
      ...ordered
        .slice(index, index + run.length)
        .reverse()
        .map(mirrorBrackets),
    );
  }
  return ordered;
}

/** Brackets that stand alone were written the way they look, from left to right. */
function mirrorBrackets(part: string): string {
  if (/[\p{L}\p{N}]/u.test(part)) return part;
  return part.replace(/[()[\]{}]/g, (sign) => BRACKETS[BRACKETS.indexOf(sign) ^ 1] ?? sign);
}

/** The parser's time grows with the square of a paragraph's length. Nobody reads one as long as this. */
export const OVERLONG_CHARS = 16_000;

/** Such a line begins or continues nothing but a paragraph, be it in a quotation. */
const PLAIN_LINE = /^(?: {0,3}>)* {0,3}(?![ \t|>#<$=+*-]|`{3}|~{3}|\d+[.)]\s)\S/;
const MARK = /[*_~[\]`]/g;
const MAX_MARKS = 3_000;
const FENCED_CODE = /^[ \t]*(`{3,}|~{3,})[\s\S]*?(?:^[ \t]*\1|$(?![\s\S]))/gm;
/** Each item, row or line of code stands for itself. */
const PARAGRAPH_END = /\n(?=[ \t]*(?:\n|[|#>]|[-+*]\s|\d+[.)]\s)| {4}|\t)/;
const DEEP_QUOTATION = /^([ \t]*>){50}/m;

/** The system needs many seconds to draw a letter with thousands of accents. */
export const HEAVY_LETTER = /\p{M}{31}/u;

export function isPlainLine(line: string): boolean {
  return PLAIN_LINE.test(line);
}

/** Where an overlong paragraph at the start of a text goes on as another one: at a line's end. */
export function findCutInParagraph(text: string): number | undefined {
  if (text.length <= OVERLONG_CHARS) return undefined;
  let [end, cut] = [0, 0];
  while (end <= OVERLONG_CHARS) {
    const next = text.indexOf('\n', end) + 1;
    if (next === 0 || !isPlainLine(text.slice(end, next))) return undefined;
    cut = end;
    end = next;
  }
  return cut || end;
}

/** A long line is cut between words, unless it holds an element or a picture, which would not survive it. */
export function breakOverlongLine(line: string): string[] {
  if (line.length <= OVERLONG_CHARS || /<[a-z/!]|\]\(/i.test(line)) return [line];
  return line.match(new RegExp(`.{1,${OVERLONG_CHARS}}(?:\\s|$)|\\S+`, 'g')) ?? [line];
}

/** Marks that may all belong together, or quotations within quotations, would keep the parser busy for minutes. */
export function isBeyondParsing(text: string): boolean {
  if (DEEP_QUOTATION.test(text)) return true;
  const paragraphs = text.length > MAX_MARKS ? text.replace(FENCED_CODE, '').split(PARAGRAPH_END) : [];
  return paragraphs.some((paragraph) => (paragraph.match(MARK)?.length ?? 0) > MAX_MARKS);
}

export function limitAccents(text: string): string {
  return text.replace(/(\p{M}{30})\p{M}+/gu, '$1');
}

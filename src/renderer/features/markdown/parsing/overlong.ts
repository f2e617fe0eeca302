/** The parser's time grows with the square of a paragraph's length. Nobody reads one as long as this. */
export const OVERLONG_CHARS = 16_000;

/** Such a line begins or continues nothing but a paragraph, be it in a quotation. */
const PLAIN_LINE = /^(?: {0,3}>)* {0,3}(?![ \t|>#<$=+*-]|`{3}|~{3}|\d+[.)]\s)\S/;
/** Goes on with the paragraph above, whatever it holds. */
const INDENTED_LINE = /^(?: {4}| {0,3}\t)[ \t]*\S/;
const LINK_TARGET = /\]\([^\s()]*\)/g;
/** Each of these may belong to any other. */
const EMPHASIS = /[*_~]/g;
const MAX_EMPHASIS = 3_000;
/** A picture that is a link has four. */
const BRACKET = /[[\]`]/g;
const MAX_BRACKETS = 6_000;
const FENCED_CODE = /^[ \t]*(`{3,}|~{3,})[\s\S]*?(?:^[ \t]*\1|$(?![\s\S]))/gm;
/** Each item, row or line of code stands for itself. */
const PARAGRAPH_END = /\n(?=[ \t]*(?:\n|[|#>]|[-+*]\s|\d+[.)]\s)| {4}|\t)/;
/** At each, the parser copies all that it has read. */
const UNDERLINED_TITLE = /\S[ \t]*\n[ \t>]*(?:-+|=+)[ \t]*$/gm;
const MAX_UNDERLINED_TITLES = 300;
const DEEP_QUOTATION = /^([ \t]*>){50}/m;

/** Whether the paragraph above this line can go on as another one here, once the line has lost its indentation. */
export function canBeginAnew(line: string): boolean {
  return PLAIN_LINE.test(INDENTED_LINE.test(line) ? line.trimStart() : line);
}

export function isInParagraph(line: string, isBehindParagraph: boolean): boolean {
  return PLAIN_LINE.test(line) || (isBehindParagraph && INDENTED_LINE.test(line));
}

/** Where an overlong paragraph at the start of a text goes on as another one: at a line's first letter. */
export function findCutInParagraph(text: string): number | undefined {
  if (text.length <= OVERLONG_CHARS) return undefined;
  let [start, cut] = [0, 0];
  while (start <= OVERLONG_CHARS || cut === 0) {
    const next = text.indexOf('\n', start) + 1;
    const line = text.slice(start, next);
    if (next === 0 || !isInParagraph(line, start > 0)) return start > OVERLONG_CHARS ? cut || start : undefined;
    if (start > 0 && canBeginAnew(line)) cut = start + line.search(/\S/);
    start = next;
  }
  return cut;
}

/** A long line is cut between words, unless it holds an element or a picture, which would not survive it. */
export function breakOverlongLine(line: string): string[] {
  if (line.length <= OVERLONG_CHARS || /<[a-z/!]|\]\(/i.test(line)) return [line];
  return line.match(new RegExp(`.{1,${OVERLONG_CHARS}}(?:\\s|$)|\\S+`, 'g')) ?? [line];
}

/** Would keep the parser busy for minutes: marks that may all belong together, titles without end, deep quotations. */
export function isBeyondParsing(text: string): boolean {
  if (DEEP_QUOTATION.test(text)) return true;
  if (text.length <= MAX_EMPHASIS) return false;
  const holdsMore = (paragraph: string, mark: RegExp, limit: number) => (paragraph.match(mark)?.length ?? 0) > limit;
  const prose = text.replace(FENCED_CODE, '');
  if (holdsMore(prose, UNDERLINED_TITLE, MAX_UNDERLINED_TITLES)) return true;
  const paragraphs = prose.replace(LINK_TARGET, ']').split(PARAGRAPH_END);
  return paragraphs.some((each) => holdsMore(each, EMPHASIS, MAX_EMPHASIS) || holdsMore(each, BRACKET, MAX_BRACKETS));
}

/** The line that begins or ends a block of code, up to this length. */
const FENCE = /^[ \t]*(`{3,9})([^\s`]{0,20})[^`]*$/;
const FENCE_ROOM = 10;
const END_OF_BLOCK = /^\s*`{3,9}[ \t]*(\n|$)/;
/** Its second line tells a table from other lines between bars. */
const TABLE = /^[ \t]*\|.*\|[ \t]*\n[ \t]*\|[ \t:|-]+\|[ \t]*$(?:\n[ \t]*\|.*\|[ \t]*$)*/gm;
const BAR = /(?<!\\)\|/;

/** Tells the address that lies behind words. */
export function tellLink(words: string, url: string | undefined): string {
  return url && url !== words ? `${words} (${url})` : words;
}

interface TextLimits {
  maxTextLength: number;
  hasMarkup?: boolean;
}

/** Shows a text as it is where signs in it would otherwise be taken as markup. */
export function toCodeBlock(text: string): string {
  // Unseen, the sign between them keeps the text from ending its own block.
  return `\`\`\`\n${text.replace(/`(?=`)/g, '`\u200b')}\n\`\`\``;
}

/** Whole lines of a text: a block of code has marks before and after it, which its content leaves out. */
interface Passage {
  content: string;
  marks?: string;
  language?: string;
}

export function splitCode(text: string): Passage[] {
  const passages: (Omit<Passage, 'content'> & { lines: string[] })[] = [{ lines: [] }];
  for (const line of text.split('\n')) {
    const open = passages.at(-1);
    const [, marks, language] = FENCE.exec(line) ?? [];
    if (marks && !open?.marks) passages.push({ lines: [], marks, language });
    else if (marks && open?.marks && marks.length >= open.marks.length && language === '') passages.push({ lines: [] });
    else open?.lines.push(line);
  }
  return passages
    .filter(({ lines, marks }) => marks || lines.length > 0)
    .map(({ lines, ...passage }) => ({ ...passage, content: lines.join('\n') }));
}

/** Chat platforms know no tables, but show code in letters of one width. */
function showTables(text: string): string {
  return splitCode(text)
    .map(({ content, marks, language }) =>
      marks ? `${marks}${language ?? ''}\n${content}\n${marks}` : content.replace(TABLE, alignTable),
    )
    .join('\n');
}

function alignTable(table: string): string {
  const rows = table.split('\n').map((line) =>
    line
      .trim()
      .slice(1, -1)
      .split(BAR)
      .map((cell) => cell.trim()),
  );
  // The second line is the rule below the head.
  const [head = [], , ...body] = rows;
  const widths = head.map((_, column) => Math.max(...[head, ...body].map((row) => (row[column] ?? '').length)));
  const toLine = (cells: string[]) =>
    cells
      .map((cell, column) => cell.padEnd(widths[column] ?? 0))
      .join(' | ')
      .trimEnd();
  const rule = widths.map((width) => '-'.repeat(width)).join('-|-');
  return ['```', toLine(head), rule, ...body.map(toLine), '```'].join('\n');
}

/**
 * Cuts at a paragraph, a line or a word where there is one in the second half, and never inside a character. A block of
 * code goes on as one in the next part, and where there is code, tables are shown as such.
 */
export function cutText(text: string, { maxTextLength, hasMarkup }: TextLimits): string[] {
  const parts: string[] = [];
  let rest = hasMarkup ? showTables(text) : text;
  while (rest.length > maxTextLength) {
    const maxLength = hasMarkup ? maxTextLength - FENCE_ROOM : maxTextLength;
    const head = rest.slice(0, maxLength).replace(/\p{Surrogate}$/u, '');
    const gap = ['\n\n', '\n', ' '].find((each) => head.lastIndexOf(each) > maxLength / 2);
    const end = gap ? head.lastIndexOf(gap) : head.length;
    const part = rest.slice(0, end);
    const fence = hasMarkup ? findOpenFence(part) : undefined;
    rest = rest.slice(end + (gap?.length ?? 0));
    parts.push(fence ? `${part}\n${fence.marks}` : part);
    if (fence)
      rest = END_OF_BLOCK.test(rest)
        ? rest.replace(END_OF_BLOCK, '')
        : `${fence.marks}${fence.language ?? ''}\n${rest}`;
  }
  return [...parts, rest].filter((part) => part.trim() !== '');
}

function findOpenFence(text: string): Passage | undefined {
  // A block that has ended is followed by another passage, be it an empty one.
  const last = splitCode(`${text}\n`).at(-1);
  return last?.marks ? last : undefined;
}

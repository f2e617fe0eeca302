/** A piece of this length is drawn in a few frames. */
const PIECE_CHARS = 8_000;

const FENCE = /^[ \t]*(?:(?:[-+*]|\d+[.)])[ \t]+)*(`{3,}(?=[^`]*$)|~{3,}|\${2,}(?=[^$]*$))(.*)$/;
const LINK_DEFINITION = /^ {0,3}\[([^\]]+)\]:[ \t]*\S+(?:[ \t]+["'(].*["')])?[ \t]*$/;
const ANY_DEFINITION = /^[ \t>]*\[[^\]]+\]:/;
/** After an empty line, any other line ends whatever stood above it. */
const MAY_CONTINUE = /^(\s|$|[-+*](\s|$)|\d+[.)](\s|$))/;
const CODE_SPAN = /(`+).*?\1/g;
const HOLDING_TAG =
  /<!--|-->|<\/?(?:article|blockquote|center|details|div|dl|ol|pre|script|section|style|table|ul)\b/gi;

/**
 * Cuts a long document where its pieces, drawn one after another, look as the whole does. It goes by lines, since
 * the parser needs many seconds for a megabyte. Each piece gets the definitions of the links that it may use.
 */
export function cutIntoPieces(text: string, pieceChars = PIECE_CHARS): string[] {
  if (text.length <= pieceChars) return [text];
  const pieces: string[] = [];
  const definitions: { label: string; line: string }[] = [];
  let lines: string[] = [];
  let length = 0;
  let fence: string | undefined;
  let openTags = 0;

  for (const line of text.replace(/^\uFEFF/, '').split(/\r?\n/)) {
    const isAfterEmptyLine = !lines.at(-1)?.trim();
    if (length >= pieceChars && isAfterEmptyLine && !fence && openTags === 0 && !MAY_CONTINUE.test(line)) {
      pieces.push(lines.join('\n'));
      [lines, length] = [[], 0];
    }
    lines.push(line);
    length += line.length + 1;

    const [, mark, rest] = FENCE.exec(line) ?? [];
    if (fence) {
      if (mark?.startsWith(fence) && !rest?.trim()) fence = undefined;
    } else if (mark) {
      fence = mark;
    } else if (ANY_DEFINITION.test(line)) {
      const label = LINK_DEFINITION.exec(line)?.[1];
      // Footnotes are numbered through the whole, and a definition of several lines takes the parser to read.
      if (label === undefined || label.startsWith('^')) return [text];
      definitions.push({ label: normalizeLabel(label), line });
    } else {
      openTags = Math.max(0, openTags + countOpenedTags(line));
    }
  }
  pieces.push(lines.join('\n'));

  return pieces.map((piece) => {
    const labels = new Set(piece.match(/(?<=\[)[^[\]]+(?=\])/g)?.map(normalizeLabel));
    // In front, where no fence is left open, and where the first of two for one label still wins.
    return [...definitions.filter(({ label }) => labels.has(label)).map(({ line }) => line), '', piece].join('\n');
  });
}

function countOpenedTags(line: string): number {
  const tags = line.replace(CODE_SPAN, '').match(HOLDING_TAG) ?? [];
  return tags.reduce((count, tag) => count + (tag === '-->' || tag.startsWith('</') ? -1 : 1), 0);
}

function normalizeLabel(label: string): string {
  return label.trim().replace(/\s+/g, ' ').toLowerCase();
}

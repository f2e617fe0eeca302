import { breakOverlongLine, canBeginAnew, isInParagraph, OVERLONG_CHARS } from './overlong.ts';

/** The marks that open code or a formula, behind those of the list items that begin with it. */
const OPENING = /^[ \t]*((?:(?:[-+*]|\d+[.)])[ \t]+)*)(`{3,}(?=[^`]*$)|~{3,}|\${2,}(?=\s*$))/;
const LINK_DEFINITION = /^ {0,3}\[([^\]]+)\]:[ \t]*\S+(?:[ \t]+["'(].*["')])?[ \t]*$/;
/** A heading, a rule or the underline that looks like one, and a comment. */
const ENDS_BLOCK = /^ {0,3}(#|-{2,}\s*$|(\*\s*){3,}$|(_\s*){3,}$|<!--.*-->)/;
const ANY_DEFINITION = /^[ \t>]*\[[^\]]+\]:/;
const NOTE = /^ {0,3}\[\^([^\]\s]+)\]:/;
const END_OF_NOTES = '[end of notes]: .';
const NOTE_REFERENCE = /(?<!\\)\[\^([^\]\s]+)\]/g;
const ENDS_PARAGRAPH = /^ {0,3}(#{1,6}\s|>|`{3}|~{3}|\${2}|<|-{3}|\*{3}|[-+*]\s|\d+[.)]\s)/;
/** After an empty line, any other line ends whatever stood above it. */
const MAY_CONTINUE = /^(\s|$|[-+*](\s|$)|\d+[.)](\s|$))/;
const ITEM = /^([-+*]|\d+[.)])[ \t]+\S/;
const CODE_SPAN = /(`+).*?\1/g;
const HOLDING_TAG =
  /<!--|-->|<\/?(?:article|blockquote|center|details|div|dl|ol|pre|script|section|style|table|ul)\b/gi;

export interface TextPiece {
  text: string;
  /** The labels of all footnotes that were referred to before, with blanks between: this piece counts on from them. */
  earlierNotes?: string;
  /** Holds the footnotes themselves. */
  isNoteList?: boolean;
}

interface Line {
  text: string;
  /** Stands inside code, a formula or an element. */
  isInside: boolean;
  isProse: boolean;
}

/**
 * Cuts a long text where its pieces, drawn one after another, look as the whole does. It goes by lines, since the
 * parser needs many seconds for a megabyte; where that leaves a doubt, the text stays whole. Each piece gets the
 * definitions of the links that it may use.
 */
export function cutIntoPieces(text: string, pieceChars: number): TextPiece[] {
  if (text.length <= pieceChars) return [{ text }];
  const { body, notes } = takeOutNotes(readLines(text));
  const definitions = readLinkDefinitions(body);
  if (!definitions) return [{ text }];

  const referredTo: string[] = [];
  const withDefinitions = (piece: string, noteLabels: string[] = []) => {
    if (definitions.length + noteLabels.length === 0) return piece;
    const labels = new Set(piece.match(/(?<=\[)[^[\]]+(?=\])/g)?.map(normalizeLabel));
    const lines = definitions.filter(({ label }) => labels.has(label)).map(({ line }) => line);
    // Without a definition the parser takes a reference for plain text.
    const notes = Array.from(new Set(noteLabels), (label) => `[^${label}]: .`);
    // A note goes on until a line that is not its own follows an empty one.
    if (notes.length > 0) lines.unshift(...notes, '', END_OF_NOTES);
    // In front, where no fence is left open, and where the first of two for one label still wins.
    return lines.length > 0 ? [...lines, '', piece].join('\n') : piece;
  };

  const pieces = findPieces(body, pieceChars).map((lines): TextPiece => {
    const piece = lines.map((line) => line.text).join('\n');
    const labels = findNoteReferences(lines).filter((label) => notes.has(label));
    if (labels.length === 0) return { text: withDefinitions(piece) };
    const earlierNotes = referredTo.join(' ');
    referredTo.push(...labels);
    return { text: withDefinitions(piece, labels), earlierNotes };
  });
  if (referredTo.length > 0) {
    const noteList = [...notes.values()].flat().join('\n');
    pieces.push({ text: withDefinitions(noteList), earlierNotes: referredTo.join(' '), isNoteList: true });
  }
  return pieces;
}

function readLines(text: string): Line[] {
  let fence: { mark: string; isInItem: boolean } | undefined;
  let openTags = 0;
  return text
    .replace(/^\uFEFF/, '')
    .split(/\r?\n/)
    .flatMap((line) => {
      // The end of a list item also ends what was left open in it.
      if (fence?.isInItem && /^\S/.test(line)) fence = undefined;
      const isInside = fence !== undefined || openTags > 0;
      const [, items, mark] = OPENING.exec(line) ?? [];
      const isProse = !fence && !mark;
      if (fence) {
        if (isClosing(line, fence.mark)) fence = undefined;
      } else if (mark) fence = { mark, isInItem: items !== '' };
      else openTags = Math.max(0, openTags + countOpenedTags(line));
      const texts = isInside || !isProse ? [line] : breakOverlongLine(line);
      return texts.map((part) => ({ text: part, isInside, isProse }));
    });
}

function isClosing(line: string, mark: string): boolean {
  const marks = line.trim();
  return marks.startsWith(mark) && marks === mark.charAt(0).repeat(marks.length);
}

function countOpenedTags(line: string): number {
  const tags = line.replace(CODE_SPAN, '').match(HOLDING_TAG) ?? [];
  return tags.reduce((count, tag) => count + (tag === '-->' || tag.startsWith('</') ? -1 : 1), 0);
}

/** Footnotes are drawn below everything else, wherever they stand. */
function takeOutNotes(lines: readonly Line[]): { body: Line[]; notes: Map<string, string[]> } {
  const notes = new Map<string, string[]>();
  const body: Line[] = [];
  let note: string[] | undefined;
  for (const line of lines) {
    const [, label] = (line.isProse && !line.isInside && NOTE.exec(line.text)) || [];
    if (label !== undefined) {
      note = [line.text];
      if (!notes.has(normalizeLabel(label))) notes.set(normalizeLabel(label), note);
      body.push({ ...line, text: '' });
    } else if (note && goesOnWith(note, line.text)) {
      note.push(line.text);
    } else {
      note = undefined;
      body.push(line);
    }
  }
  return { body, notes };
}

function goesOnWith(note: readonly string[], line: string): boolean {
  if (/^(\s*$| {4}|\t)/.test(line)) return true;
  return note.at(-1)?.trim() !== '' && !ENDS_PARAGRAPH.test(line);
}

/** Nothing when there is one that only the parser can read. */
function readLinkDefinitions(lines: readonly Line[]): { label: string; line: string }[] | undefined {
  const definitions = [];
  let mayDefine = true;
  for (const { text: line, isProse, isInside } of lines) {
    const isDefinition: boolean = isProse && mayDefine && ANY_DEFINITION.test(line);
    // In the middle of a paragraph it would be text.
    const endsComment = isInside && line.includes('-->');
    const underlinesTitle: boolean = !mayDefine && /^ {0,3}=+\s*$/.test(line);
    mayDefine = isDefinition || !isProse || !line.trim() || ENDS_BLOCK.test(line) || endsComment || underlinesTitle;
    if (!isDefinition) continue;
    const label = LINK_DEFINITION.exec(line)?.[1];
    if (label === undefined || label.startsWith('^')) return undefined;
    definitions.push({ label: normalizeLabel(label), line });
  }
  return definitions;
}

function findNoteReferences(lines: readonly Line[]): string[] {
  return lines.flatMap(({ text, isProse }) =>
    isProse && text.includes('[^')
      ? Array.from(text.replace(CODE_SPAN, '').matchAll(NOTE_REFERENCE), ([, label = '']) => normalizeLabel(label))
      : [],
  );
}

function findPieces(lines: Line[], pieceChars: number): Line[][] {
  const pieces: Line[][] = [];
  let [start, length] = [0, 0];
  /** The length of the paragraph so far, be it in a list item. */
  let paragraphChars = 0;
  let tableEnd: number | undefined;
  /** What the next item of an open list begins with, unless the author counts in another way than the page will. */
  let nextMark: string | undefined;

  function cutBefore(index: number): void {
    if (index > start) pieces.push(lines.slice(start, index));
    [start, length] = [index, 0];
  }

  for (const [index, entry] of lines.entries()) {
    const { text: line, isInside } = entry;
    const isAfterEmptyLine = !lines[index - 1]?.text.trim();
    if (!isInside) {
      const isFresh = isAfterEmptyLine && !MAY_CONTINUE.test(line);
      if (isFresh) nextMark = undefined;
      const mark = ITEM.exec(line)?.[1];
      if (length >= pieceChars && (isFresh || (mark && mark === nextMark))) cutBefore(index);
      if (paragraphChars >= OVERLONG_CHARS && canBeginAnew(line)) {
        cutBefore(index);
        lines[index] = { ...entry, text: line.trimStart() };
        paragraphChars = 1;
      }
      // Inside a paragraph, only a first item begins a list.
      if (mark && (nextMark || isAfterEmptyLine || !/^\d/.test(mark) || Number.parseInt(mark, 10) === 1)) {
        const goesOn = nextMark?.at(-1) === mark.at(-1);
        nextMark = countOn(goesOn && nextMark ? nextMark : mark);
      }
      // A long table gets a piece of its own, whose rows can be drawn in groups.
      if (isFresh && line.startsWith('|')) {
        const end = findTableEnd(lines, index);
        if (end !== undefined && countChars(lines.slice(index, end)) >= pieceChars) {
          cutBefore(index);
          tableEnd = end;
        }
      }
      if (index === tableEnd) cutBefore(index);
    }
    paragraphChars = !isInside && isInParagraph(line, paragraphChars > 0) ? paragraphChars + line.length + 1 : 0;
    length += line.length + 1;
  }
  cutBefore(lines.length);
  return pieces;
}

function countOn(mark: string): string {
  return mark.replace(/^\d+/, (number) => String(Number(number) + 1));
}

/** Nothing when text follows that may belong to the last row. */
function findTableEnd(lines: readonly Line[], start: number): number | undefined {
  let end = start;
  while (lines[end]?.text.startsWith('|')) end++;
  return lines[end]?.text.trim() ? undefined : end;
}

function countChars(lines: readonly Line[]): number {
  return lines.reduce((count, { text }) => count + text.length + 1, 0);
}

function normalizeLabel(label: string): string {
  return label.trim().replace(/\s+/g, ' ').toLowerCase();
}

const PIECE_CHARS = 2_000;
/** The marks that open code or a formula, behind those of the lists and quotations that it stands in. */
const OPENING = /^([ \t>*+\d.)-]*)(`{3,}(?=[^`]*$)|~{3,}|\${2,}(?=[^$]*$))/;
/** After a blank line this ends whatever list or quotation went before. */
const FRESH_START = /^(#{1,6} |\p{L}|`{3}|\*\*\p{L})/u;
/** HTML may hold blank lines, and a definition serves links anywhere in the text. */
const FAR_REACHING = /^[ \t>*+\d.)-]*<|\]:/;

/**
 * Cuts a finished text into pieces that, drawn one after another, look as the whole does. It only reads how lines
 * begin, which is a hundred times quicker than parsing; where that leaves a doubt, the text stays whole.
 */
export function cutIntoPieces(text: string, pieceChars = PIECE_CHARS): string[] {
  if (text.length < 4 * pieceChars) return [text];
  const pieces: string[] = [];
  let piece = '';
  let isAfterBlank = false;
  let fence: { marks: string; isNested: boolean } | undefined;

  for (const line of text.split('\n')) {
    if (fence) {
      if (fence.isNested && /^[^\s>]/.test(line)) return [text];
      const marks = (fence.isNested ? /^[ \t>]*(\S+)[ \t]*$/ : /^ {0,3}(\S+)[ \t]*$/).exec(line)?.[1];
      if (marks?.startsWith(fence.marks) && /^(.)\1+$/.test(marks)) fence = undefined;
    } else {
      if (FAR_REACHING.test(line)) return [text];
      if (isAfterBlank && piece.length >= pieceChars && FRESH_START.test(line)) {
        pieces.push(piece);
        piece = '';
      }
      const [, lead, marks] = OPENING.exec(line) ?? [];
      if (marks) fence = { marks, isNested: lead !== '' };
    }
    isAfterBlank = /^[ \t]*$/.test(line);
    piece += `${line}\n`;
  }
  return [...pieces, piece.slice(0, -1)];
}

import type { ChatMessage, TextPiece } from '../../../../common/records/message.ts';

export type GrowingRow = ChatMessage<'text' | 'thinking'>;

/**
 * Puts a piece at its place in a row's text. What the row has already is not repeated. A piece beyond the text's end
 * waits in `piece`, together with those that follow it, until a loaded page brings what lies between.
 */
export function placePiece<Row extends GrowingRow>(row: Row, piece: TextPiece | undefined): Row {
  if (!piece) return row;
  const shown = row.content.content;
  const waiting = row.piece;
  if (piece.offset > shown.length) {
    const text = waiting && extend(waiting, piece);
    return { ...row, piece: waiting && text !== undefined ? { offset: waiting.offset, text } : piece };
  }
  const content = extend({ offset: 0, text: shown }, piece);
  return content === shown ? row : { ...row, content: { ...row.content, content } };
}

/** The row without its waiting piece. */
export function withoutPiece<Row extends GrowingRow>(row: Row): Row {
  if (!row.piece) return row;
  const copy = { ...row };
  delete copy.piece;
  return copy;
}

/** The first row of a streamed text, whose piece need not be the text's first. */
export function startRow<Row extends GrowingRow>(row: Row): Row {
  if (!row.piece) return row;
  return placePiece({ ...withoutPiece(row), content: { ...row.content, content: '' } }, row.piece);
}

/** The text of `base` continued by `piece`, or nothing when the piece does not begin in it or at its end. */
function extend(base: TextPiece, piece: TextPiece): string | undefined {
  const overlap = base.offset + base.text.length - piece.offset;
  return overlap < 0 || piece.offset < base.offset ? undefined : base.text + piece.text.slice(overlap);
}

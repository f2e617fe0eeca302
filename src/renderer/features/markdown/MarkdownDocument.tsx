/*
 * Draws a whole markdown file without blocking the window. The text is normalised, cut into pieces
 * and handed to memoised components, which appear one after another as a counter grows. A piece
 * that is one long table is split once more, into groups of rows that share a single table frame
 * and are counted up in the same way. Where the file lies and how its links open reach the
 * elements through two contexts.
 */
import { memo, startTransition, useEffect, useMemo, useState } from 'react';
import Markdown, { type Components } from 'react-markdown';
import { findDirection } from '../../base/values/text.ts';
import { normalizeMarkdownHtmlLinks } from '../../state/files/document-addresses.ts';
import { useOpenFileInPreview } from '../../state/preview-tabs/open-file.ts';
import './document/document-sheet.ts';
import type { DocumentPlace } from './document/image-source.ts';
import { DocumentPlaceContext, MarkdownPreviewImage } from './document/MarkdownPreviewImage.tsx';
import { convertMathDelimiters } from './math-delimiters.ts';
import { filterAddress } from './parsing/addresses.ts';
import { countNotesOn } from './parsing/notes.ts';
import { cutIntoPieces, type TextPiece } from './parsing/pieces.ts';
import { groupTableRows } from './parsing/piped-table.ts';
import { markdownPreviewRehypePlugins } from './parsing/raw-html.ts';
import { markdownPreviewRemarkPlugins } from './parsing/syntax.ts';
import { getColumnShares } from './table/long-table.ts';
import { MarkdownTable } from './table/MarkdownTable.tsx';
import { ELEMENTS, getRowElements } from './view/elements.tsx';
import { ElementOptionsContext, type FindNeighbour } from './view/options.ts';

const markdownHeadingComponents: Components = Object.fromEntries(
  (['h1', 'h2', 'h3', 'h4', 'h5', 'h6'] as const).map((Heading, index) => {
    // The syntax node is taken out of the props, or it would end up as an attribute of the
    // heading. The level is the index plus one, so h3 at index 2 gets 3.
    const draw: Components['h1'] = ({ node: _node, ...props }) => <Heading {...props} data-heading-level={index + 1} />;
    return [Heading, draw];
  }),
);

/** Such a piece is drawn in a few frames. */
const PIECE_CHARS = 8_000;
/**
 * Counts groups of rows, not rows; each step of the counter adds this many to a table.
 */
const GROUPS_AT_ONCE = 25;
/**
 * Later entries win, so these headings and this image replace those of ELEMENTS. It is built once,
 * outside the components, because a new object would defeat the memo of ParsedPiece.
 */
const DOCUMENT_ELEMENTS: Components = { ...ELEMENTS, ...markdownHeadingComponents, img: MarkdownPreviewImage };
const [FIRST_ROWS, LATER_ROWS] = getRowElements(DOCUMENT_ELEMENTS);

/** A markdown file, drawn in the page itself. Its pictures are looked for beside the file. */
export const MarkdownDocument = memo(function MarkdownDocument(
  props: DocumentPlace & { content: string; findNeighbour?: FindNeighbour },
) {
  const { content, file_path, workspace, fileRef, findNeighbour } = props;
  // Props arrive as a new object at each render. Without the memo the context value would change
  // each time and draw every picture that reads it again, past the memo of the pieces.
  const place = useMemo(() => ({ file_path, workspace, fileRef }), [file_path, workspace, fileRef]);
  const onLocalFileLink = useOpenFileInPreview(workspace);
  const options = useMemo(() => ({ onLocalFileLink, findNeighbour }), [onLocalFileLink, findNeighbour]);
  const pieces = useMemo(
    () => cutIntoPieces(convertMathDelimiters(normalizeMarkdownHtmlLinks(content)), PIECE_CHARS),
    [content],
  );
  // Pieces are keyed by position, so those already drawn stay mounted while the count grows.
  const drawnCount = useGrowingCount(pieces.length);
  return (
    <DocumentPlaceContext value={place}>
      <ElementOptionsContext value={options}>
        <div className="kestui-markdown" dir={findDirection(content)}>
          {[...pieces.slice(0, drawnCount).entries()].map(([position, piece]) => (
            <Piece key={position} {...piece} />
          ))}
        </div>
      </ElementOptionsContext>
    </DocumentPlaceContext>
  );
});

/** An edit draws only its own piece again, and of a table only some rows. */
const Piece = memo(function Piece(piece: TextPiece) {
  const { text } = piece;
  // Gives nothing for a piece that isn't split as a table; such a piece counts as one group and is
  // drawn in one step.
  const rowGroups = useMemo(() => groupTableRows(text), [text]);
  // 60 groups make 3 steps, which show 25, 50 and then all 60. The hook has to stand before the
  // early return, since hooks must run in the same order each time.
  const steps = useGrowingCount(Math.ceil((rowGroups?.length ?? 1) / GROUPS_AT_ONCE));
  if (!rowGroups) return <ParsedPiece {...piece} elements={DOCUMENT_ELEMENTS} />;
  return (
    <MarkdownTable columnShares={getColumnShares(text)}>
      {rowGroups.slice(0, steps * GROUPS_AT_ONCE).map((rows, index) => (
        <ParsedPiece key={index} text={rows} elements={index === 0 ? FIRST_ROWS : LATER_ROWS} />
      ))}
    </MarkdownTable>
  );
});

/**
 * The memo compares the text of a group as a string, so groups whose rows are unchanged are
 * skipped when the table grows or is edited.
 */
const ParsedPiece = memo(function ParsedPiece({ elements, ...piece }: TextPiece & { elements: Components }) {
  return (
    <Markdown
      remarkPlugins={markdownPreviewRemarkPlugins}
      rehypePlugins={markdownPreviewRehypePlugins}
      remarkRehypeOptions={countNotesOn(piece)}
      components={elements}
      urlTransform={filterAddress}
    >
      {piece.text}
    </Markdown>
  );
});

/** Counts up to `total`, with room for the user's input during each step, and after it. */
function useGrowingCount(total: number): number {
  // A single piece is there from the first render, without an empty frame before it.
  const [count, setCount] = useState(total === 1 ? 1 : 0);
  useEffect(() => {
    // Each new count runs the effect again, until the total is reached. The count doesn't fall
    // when the total shrinks; slice() simply ends at the last item.
    if (count < total) startTransition(() => setCount(count + 1));
  }, [count, total]);
  return count;
}

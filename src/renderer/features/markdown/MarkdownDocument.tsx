import { memo, startTransition, useEffect, useMemo, useState } from 'react';
import Markdown, { type Components } from 'react-markdown';
import { normalizeMarkdownHtmlLinks } from '../../state/files/document-addresses.ts';
import { useOpenFileInPreview } from '../../state/preview-tabs/open-file.ts';
import './document/document-sheet.ts';
import type { DocumentPlace } from './document/image-source.ts';
import { DocumentPlaceContext, MarkdownPreviewImage } from './document/MarkdownPreviewImage.tsx';
import { cutIntoPieces } from './document/pieces.ts';
import { convertMathDelimiters } from './math-delimiters.ts';
import { filterAddress } from './parsing/addresses.ts';
import { markdownPreviewRehypePlugins } from './parsing/raw-html.ts';
import { markdownPreviewRemarkPlugins } from './parsing/syntax.ts';
import { ELEMENTS } from './view/elements.tsx';
import { ElementOptionsContext } from './view/options.ts';

const markdownHeadingComponents: Components = Object.fromEntries(
  (['h1', 'h2', 'h3', 'h4', 'h5', 'h6'] as const).map((Heading, index) => {
    const draw: Components['h1'] = ({ node: _node, ...props }) => <Heading {...props} data-heading-level={index + 1} />;
    return [Heading, draw];
  }),
);

const DOCUMENT_ELEMENTS: Components = { ...ELEMENTS, ...markdownHeadingComponents, img: MarkdownPreviewImage };
/** The sanitiser gives every id its prefix. */
const TREE_OPTIONS = { clobberPrefix: '' };

/** A markdown file, drawn in the page itself. Its pictures are looked for beside the file. */
export const MarkdownDocument = memo(function MarkdownDocument(props: DocumentPlace & { content: string }) {
  const { content, file_path, workspace, fileRef } = props;
  const place = useMemo(() => ({ file_path, workspace, fileRef }), [file_path, workspace, fileRef]);
  const onLocalFileLink = useOpenFileInPreview(workspace);
  const options = useMemo(() => ({ onLocalFileLink }), [onLocalFileLink]);
  const pieces = useMemo(() => cutIntoPieces(convertMathDelimiters(normalizeMarkdownHtmlLinks(content))), [content]);
  const drawnCount = useGrowingCount(pieces.length);
  return (
    <DocumentPlaceContext value={place}>
      <ElementOptionsContext value={options}>
        <div className="kestui-markdown" dir="auto">
          {[...pieces.slice(0, drawnCount).entries()].map(([position, text]) => (
            <Piece key={position} text={text} />
          ))}
        </div>
      </ElementOptionsContext>
    </DocumentPlaceContext>
  );
});

/** An edit draws only its own piece again. */
const Piece = memo(function Piece({ text }: { text: string }) {
  return (
    <Markdown
      remarkPlugins={markdownPreviewRemarkPlugins}
      rehypePlugins={markdownPreviewRehypePlugins}
      remarkRehypeOptions={TREE_OPTIONS}
      components={DOCUMENT_ELEMENTS}
      urlTransform={filterAddress}
    >
      {text}
    </Markdown>
  );
});

/** Counts up to `total`, with room for the user's input after each step. */
function useGrowingCount(total: number): number {
  const [count, setCount] = useState(1);
  useEffect(() => {
    if (count < total) startTransition(() => setCount(count + 1));
  }, [count, total]);
  return count;
}

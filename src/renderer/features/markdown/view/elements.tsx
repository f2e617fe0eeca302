/*
 * Supplies react-markdown with the components that draw links, code, images, tables and cells.
 * Links and code blocks take their per-view settings from ElementOptionsContext, so the mapping
 * itself stays constant. A link tries its possible targets in a fixed order and ends as plain text
 * when none fits; a preformatted block becomes a diagram, a formula or an ordinary code block.
 * Preformatted draws from the syntax tree node and not from its children, which leaves InlineCode
 * the code outside such blocks.
 */
import type { ElementContent } from 'hast';
import { type ComponentProps, type MouseEvent, use } from 'react';
import type { Components, ExtraProps } from 'react-markdown';
import { i18n } from '../../../base/language/i18n.ts';
import { isOpenableUrl, openExternalUrl } from '../../../base/platform/external-link.ts';
import { decodeAddress } from '../../../state/files/document-addresses.ts';
import { openBrowserTab } from '../../../state/preview-tabs/operations.ts';
import { hasPreviewPanel } from '../../../state/preview-tabs/store.ts';
import { getCodeLanguage, isFormula } from '../code/code-text.ts';
import { Formula } from '../code/Formula.tsx';
import { MarkdownCodeBlock } from '../code/MarkdownCodeBlock.tsx';
import { useRegisterWideContent } from '../contexts.ts';
import { DiagramBlock } from '../diagrams/DiagramBlock.tsx';
import { getDiagramKind } from '../diagrams/use-diagram.ts';
import { parseLocalFileLink, resolveFileLinkPath } from '../file-links.ts';
import { LocalImageView } from '../LocalImageView.tsx';
import { DOCUMENT_ID_PREFIX } from '../parsing/addresses.ts';
import { findHeading } from '../parsing/headings.ts';
import { MarkdownTable } from '../table/MarkdownTable.tsx';
import { consumeClick } from './ActionButton.tsx';
import { AddressedImage } from './images.tsx';
import { LocalFileLink } from './LocalFileLink.tsx';
import { ElementOptionsContext } from './options.ts';

export const ELEMENTS: Components = {
  a: Link,
  code: InlineCode,
  img: Picture,
  pre: Preformatted,
  table: ({ children }) => <MarkdownTable>{children}</MarkdownTable>,
  td: Cell,
};

/** Beyond it a word, such as a path, is broken anywhere, so that it leaves the other columns their room. */
const LONG_WORD = /\S{21}/;

/** For a long table whose rows are drawn in groups: the elements of the first, and of the others. */
export function getRowElements(elements: Components): [first: Components, later: Components] {
  // The table element passes its children through, so a group brings no table of its own. Later
  // groups drop the header too, or it would be repeated above each of them.
  const first: Components = { ...elements, table: ({ children }) => children };
  return [first, { ...first, thead: () => null }];
}

function Link({ node: _node, href = '', ...props }: ComponentProps<'a'> & ExtraProps) {
  const { onLocalFileLink, findNeighbour } = use(ElementOptionsContext);
  // A neighbour goes first: its address may also pass one of the tests below, which would then
  // open it in another way.
  const openNeighbour = findNeighbour?.(href);
  if (openNeighbour) {
    return (
      <a {...props} href={href} onClick={consumeClick(openNeighbour)}>
        {props.children}
      </a>
    );
  }
  const reference = parseLocalFileLink(href);
  if (reference) {
    return (
      <LocalFileLink reference={reference} onOpen={onLocalFileLink}>
        {props.children}
      </LocalFileLink>
    );
  }
  if (href.startsWith('#')) return <a {...props} href={href} onClick={scrollToTarget} />;
  if (isOpenableUrl(href)) return <a {...props} href={href} target="_blank" rel="noreferrer" onClick={openLink} />;
  // An address that nothing here can open stays readable as a tooltip; an empty one gets no title
  // attribute.
  return <span title={decodeAddress(href) || undefined}>{props.children}</span>;
}

function openLink(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  event.stopPropagation();
  // These are the anchor's resolved properties, so the address is absolute. A "mailto:" link fails
  // the http test below and goes to the system, as does a web link when the current route has no
  // preview panel.
  const { href, protocol } = event.currentTarget;
  if (protocol.startsWith('http') && hasPreviewPanel(location.hash.slice(1))) openBrowserTab(href);
  else openExternalUrl(href).catch((error: unknown) => console.error(i18n.t('messages.openLinkFailed'), error));
}

/** The browser would not find the target in a shadow root, and the hash is the window's route. */
function scrollToTarget(event: MouseEvent<HTMLAnchorElement>): void {
  event.preventDefault();
  const link = event.currentTarget;
  const name = decodeAddress(link.hash.slice(1));
  const root = link.getRootNode();
  // Inside a shadow root the ids stand as written; in the page they carry the prefix. Footnotes
  // are tried before headings.
  const footnote =
    root instanceof ShadowRoot ? root.getElementById(name) : document.getElementById(DOCUMENT_ID_PREFIX + name);
  if (footnote) {
    footnote.scrollIntoView({ block: 'nearest' });
    return;
  }
  const text = root instanceof ShadowRoot ? root : link.closest('.kestui-markdown');
  const headings = Array.from(text?.querySelectorAll('h1, h2, h3, h4, h5, h6') ?? []);
  // Titles keep the order of the headings, because the index that findHeading answers is used on
  // that list. An index outside it scrolls nothing.
  const titles = headings.map(({ textContent }) => textContent ?? '');
  headings[findHeading(titles, name)]?.scrollIntoView();
}

function InlineCode({ node, ...props }: ComponentProps<'code'> & ExtraProps) {
  if (!node || getCodeLanguage(props.className) !== 'math') return <code {...props} />;
  const tex = readText(node);
  return (
    <Formula tex={tex} isDisplay={Boolean(props.className?.includes('math-display'))} fallback={<code>{tex}</code>} />
  );
}

function Preformatted({ node }: ExtraProps) {
  const { codeStyle, hiddenCodeCopyButton } = use(ElementOptionsContext);
  const [first] = node?.children ?? [];
  // Class names are a list in the syntax tree; String joins them with commas before the language
  // is looked for.
  const language = getCodeLanguage(first?.type === 'element' ? String(first.properties.className) : undefined);
  const code = node ? readText(node) : '';
  const diagramKind = getDiagramKind(language);
  if (diagramKind) return <DiagramBlock kind={diagramKind} code={code} style={codeStyle} />;
  const block = (
    <MarkdownCodeBlock
      code={code}
      language={language}
      codeStyle={codeStyle}
      hiddenCodeCopyButton={hiddenCodeCopyButton}
    />
  );
  return isFormula(language, code) ? <Formula tex={code} isDisplay fallback={block} /> : block;
}

function Cell({ node, ...props }: ComponentProps<'td'> & ExtraProps) {
  // Undefined leaves the attribute out, where false would be written as the text "false". A word
  // of 20 characters doesn't match, one of 21 does.
  return <td {...props} data-breaks={(node && LONG_WORD.test(readText(node))) || undefined} />;
}

function Picture({ src = '', alt = '', className }: ComponentProps<'img'>) {
  // Called before the early return, since hooks must run in the same order at each drawing.
  useRegisterWideContent();
  if (!src) return alt;
  // The key gives a new address a fresh component, so that an earlier failure isn't kept for it.
  if (/^(https?|data|blob):/i.test(src)) return <AddressedImage key={src} src={src} alt={alt} className={className} />;
  return <LocalImageView src={resolveFileLinkPath(src) ?? decodeAddress(src)} alt={alt} className={className} />;
}

/**
 * Joins the text of all descendants without a separator, so a word that is partly bold still
 * counts as one. Comments and other nodes add nothing.
 */
function readText(node: ElementContent): string {
  if (node.type === 'element') return node.children.map(readText).join('');
  return node.type === 'text' ? node.value : '';
}

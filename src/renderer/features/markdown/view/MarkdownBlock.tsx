import { memo, useMemo } from 'react';
import Markdown, { type Components } from 'react-markdown';
import type { PluggableList } from 'unified';
import { filterAddress } from '../parsing/addresses.ts';
import { groupTableRows } from '../parsing/piped-table.ts';
import { FINISHED_TEXT_PLUGINS, STREAMING_TEXT_PLUGINS } from '../parsing/syntax.ts';
import { getColumnShares } from '../table/long-table.ts';
import { MarkdownTable } from '../table/MarkdownTable.tsx';
import { ELEMENTS, getRowElements } from './elements.tsx';

export interface BlockSettings {
  isStreaming: boolean;
  htmlPlugins: PluggableList | undefined;
}

interface BlockProps extends BlockSettings {
  text: string;
}

const [FIRST_ROWS, LATER_ROWS] = getRowElements(ELEMENTS);

export const MarkdownBlock = memo(function MarkdownBlock({ text, ...settings }: BlockProps) {
  const rowGroups = useMemo(() => groupTableRows(text), [text]);
  if (!rowGroups) return <ParsedText text={text} elements={ELEMENTS} {...settings} />;
  return (
    <MarkdownTable columnShares={getColumnShares(text)}>
      {rowGroups.map((rows, index) => (
        <ParsedText key={index} text={rows} elements={index === 0 ? FIRST_ROWS : LATER_ROWS} {...settings} />
      ))}
    </MarkdownTable>
  );
}, looksTheSame);

const ParsedText = memo(function ParsedText(props: BlockProps & { elements: Components }) {
  return (
    <Markdown
      remarkPlugins={props.isStreaming ? STREAMING_TEXT_PLUGINS : FINISHED_TEXT_PLUGINS}
      rehypePlugins={props.htmlPlugins}
      components={props.elements}
      urlTransform={filterAddress}
    >
      {props.text}
    </Markdown>
  );
}, looksTheSame);

/** `isStreaming` only picks the cache: the end of a reply must not have all its blocks parsed again. */
function looksTheSame(before: BlockProps, after: BlockProps): boolean {
  return before.text === after.text && before.htmlPlugins === after.htmlPlugins;
}

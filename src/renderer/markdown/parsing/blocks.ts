import type { RootContent } from 'mdast';
import { readFence } from './fence.ts';
import { readPipedTable } from './piped-table.ts';
import { parseMarkdown, walk } from './syntax.ts';

/** Gives the top-level blocks of a text. Drawn one after another, they look as the whole text does. */
export type BlockSplitter = (text: string, isComplete: boolean) => string[];

/** The lengths of the blocks that no later line can change; "whole" when blocks may refer to each other. */
type Cuts = number[] | 'whole';

const ENDED_BY_BLANK_LINE = new Set(['paragraph', 'heading', 'table', 'blockquote', 'thematicBreak']);
const VOID_TAGS = /^(area|base|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i;

/** For a text that grows: what was cut off before is not parsed again. */
export function createBlockSplitter(allowHtml: boolean): BlockSplitter {
  let settled: string[] = [];
  let settledText = '';
  let examinedText = '';
  let isWhole = false;

  function settle(lines: string): void {
    if (!lines.startsWith(settledText)) [settled, settledText] = [[], ''];
    let offset = settledText.length;
    isWhole &&= lines.startsWith(examinedText);
    while (!isWhole && offset < lines.length) {
      const cuts = findCuts(lines.slice(offset), allowHtml);
      if (cuts === 'whole') isWhole = true;
      else if (cuts.length === 0) break;
      else {
        for (const length of cuts) {
          settled.push(lines.slice(offset, offset + length));
          offset += length;
        }
      }
    }
    settledText = lines.slice(0, offset);
    examinedText = lines;
  }

  return (text, isComplete) => {
    // Half a line decides nothing: "#" is a heading, but "#tag" goes on with the paragraph above.
    const lines = isComplete ? `${text}\n` : text.slice(0, text.lastIndexOf('\n') + 1);
    if (lines !== examinedText) settle(lines);
    const blocks = isWhole ? [text] : [...settled, text.slice(settledText.length)];
    return blocks.filter((block) => /[^ \t\n]/.test(block));
  };
}

function findCuts(lines: string, allowHtml: boolean): Cuts {
  const blankLines = /^[ \t\n]*\n/.exec(lines);
  if (blankLines) return [blankLines[0].length];

  const fence = readFence(lines);
  if (fence) return fence.isClosed ? [fence.end] : [];

  const table = readPipedTable(lines);
  if (table?.end === lines.length) return [];
  if (table && /^[ \t]*\n/.test(lines.slice(table.end))) return [table.end];

  return findCutsByParsing(lines, allowHtml);
}

function findCutsByParsing(lines: string, allowHtml: boolean): Cuts {
  const tree = parseMarkdown(lines);
  if (walk(tree).some(({ type }) => type === 'definition' || type === 'footnoteDefinition')) return 'whole';

  const cuts: number[] = [];
  const openTags: string[] = [];
  let blockStart = 0;
  for (const [index, node] of tree.children.entries()) {
    if (allowHtml) followTags(node, openTags);
    const end = findEnd(node, tree.children[index + 1], lines);
    if (end === undefined || end <= blockStart || openTags.length > 0) continue;
    cuts.push(end - blockStart);
    blockStart = end;
  }
  return cuts;
}

function findEnd(node: RootContent, next: RootContent | undefined, lines: string): number | undefined {
  if (next) return lines.lastIndexOf('\n', next.position?.start.offset) + 1;
  return ENDED_BY_BLANK_LINE.has(node.type) && /\n[ \t]*\n$/.test(lines) ? lines.length : undefined;
}

/** An element such as `<details>` holds the blocks up to its closing tag. */
function followTags(block: RootContent, openTags: string[]): void {
  for (const node of walk(block)) {
    if (node.type !== 'html') continue;
    for (const [, slash, name = ''] of node.value.toLowerCase().matchAll(/<(\/?)([a-z][a-z\d-]*)/g)) {
      if (!slash && !VOID_TAGS.test(name)) openTags.push(name);
      else if (slash && openTags.includes(name)) openTags.length = openTags.lastIndexOf(name);
    }
  }
}

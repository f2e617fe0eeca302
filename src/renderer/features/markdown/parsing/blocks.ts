import type { List, Node, RootContent } from 'mdast';
import { readFence } from './fence.ts';
import { findCutInParagraph } from './overlong.ts';
import { groupTableRows, readPipedTable } from './piped-table.ts';
import { parseMarkdown, walk } from './syntax.ts';

/** Gives the top-level blocks of a text. Drawn one after another, they look as the whole text does. */
export type BlockSplitter = (text: string, isComplete: boolean) => string[];

/** The lengths of the blocks that no later line can change; "whole" when blocks may refer to each other. */
type Cuts = number[] | 'whole';

const ENDED_BY_BLANK_LINE = new Set(['paragraph', 'heading', 'table', 'blockquote', 'thematicBreak']);
const LONG_LIST_CHARS = 600;
const COSTLY_BLOCK_CHARS = 3_000;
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

/** Long, and of no kind that is read without the parser. */
export function isCostlyToGrow(block: string): boolean {
  return block.length > COSTLY_BLOCK_CHARS && !readFence(block) && !groupTableRows(block);
}

function findCuts(lines: string, allowHtml: boolean): Cuts {
  const blankLines = /^[ \t\n]*\n/.exec(lines);
  if (blankLines) return [blankLines[0].length];

  const fence = readFence(lines);
  if (fence) return fence.isClosed ? [fence.end] : [];

  const table = readPipedTable(lines);
  if (table?.end === lines.length) return [];
  if (table && /^[ \t]*\n/.test(lines.slice(table.end))) return [table.end];

  const cut = findCutInParagraph(lines);
  return cut === undefined ? findCutsByParsing(lines, allowHtml) : [cut];
}

function findCutsByParsing(lines: string, allowHtml: boolean): Cuts {
  const tree = parseMarkdown(lines);
  if ([...walk(tree)].some(({ type }) => type === 'definition' || type === 'footnoteDefinition')) return 'whole';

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
  if (next) return findLineStart(next, lines);
  if (node.type === 'list') return findCutInList(node, lines);
  return ENDED_BY_BLANK_LINE.has(node.type) && /\n[ \t]*\n$/.test(lines) ? lines.length : undefined;
}

/** A long list goes on as a new one at its last item, if that changes no number. The styles close the gap. */
function findCutInList(list: List, lines: string): number | undefined {
  const lastItem = list.children.at(-1);
  if (!lastItem) return undefined;
  const cut = findLineStart(lastItem, lines);
  const number = (list.start ?? 1) + list.children.length - 1;
  const keepsNumber = !list.ordered || Number.parseInt(lines.slice(cut), 10) === number;
  return keepsNumber && cut - findLineStart(list, lines) > LONG_LIST_CHARS ? cut : undefined;
}

function findLineStart(node: Node, lines: string): number {
  return lines.lastIndexOf('\n', node.position?.start.offset) + 1;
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

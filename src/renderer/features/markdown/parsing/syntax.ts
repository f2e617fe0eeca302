import type { Nodes, Root } from 'mdast';
import remarkBreaks from 'remark-breaks';
import remarkCjkEmphasis from 'remark-cjk-friendly/parseOnly';
import remarkGfm from 'remark-gfm';
import remarkMath from 'remark-math';
import remarkParse from 'remark-parse';
import { type PluggableList, type Processor, unified } from 'unified';
import { cutLongWords, findDirection, limitAccents } from '../../../base/values/text.ts';
import { endBareLinks } from './bare-links.ts';
import { readFence } from './fence.ts';
import { readLooseLinks } from './loose-links.ts';
import { isBeyondParsing } from './overlong.ts';
import { markdownParseCache, streamingMarkdownParseCache } from './parse-cache.ts';
import { keepPlainDollars } from './plain-dollars.ts';

/** Set up once, not for every block: the cache plugin puts it in the place of the renderer's own. */
const parser = unified()
  .use(remarkParse)
  // "3~5天，约10~20个" strikes nothing out.
  .use(remarkGfm, { singleTilde: false })
  // Emphasis may end in front of a letter where words have no blanks between them.
  .use(remarkCjkEmphasis)
  .use(remarkMath)
  .use(keepPlainDollars)
  .freeze();

export const FINISHED_TEXT_PLUGINS: PluggableList = [remarkBreaks, [markdownParseCachePlugin, { streaming: false }]];
export const STREAMING_TEXT_PLUGINS: PluggableList = [remarkBreaks, [markdownParseCachePlugin, { streaming: true }]];
/** A document's versions are not worth remembering. */
export const markdownPreviewRemarkPlugins: PluggableList = [remarkBreaks, uncachedParserPlugin];

export function parseMarkdown(text: string): Root {
  const tree = readLoneFence(text) ?? parseWhole(text);
  markRightToLeft(tree);
  if (limitAccents(text) !== text) {
    for (const node of walk(tree)) if ('value' in node) node.value = limitAccents(node.value);
  }
  if (cutLongWords(text) !== text) {
    // Code has a button that copies what it shows.
    for (const node of walk(tree)) {
      if (node.type === 'text' || node.type === 'inlineCode') node.value = cutLongWords(node.value);
    }
  }
  return tree;
}

/** The parser looks at every character, which takes several frames for a long listing. */
function readLoneFence(text: string): Root | undefined {
  const fence = readFence(text);
  if (!fence || text.slice(fence.end).trim()) return undefined;
  return { type: 'root', children: [{ type: 'code', lang: fence.language, value: fence.code }] };
}

function parseWhole(text: string): Root {
  if (isBeyondParsing(text)) {
    return { type: 'root', children: [{ type: 'paragraph', children: [{ type: 'text', value: text }] }] };
  }
  const tree = parser.parse(text);
  if (text.includes('$$')) markDisplayMath(tree, text);
  if (/<br/i.test(text)) readLineBreaks(tree);
  if (/https?:|www\./i.test(text) && /\P{ASCII}/u.test(text)) for (const node of walk(tree)) endBareLinks(node);
  if (text.includes('](')) for (const node of walk(tree)) readLooseLinks(node);
  return tree;
}

export function* walk(node: Nodes): Generator<Nodes> {
  yield node;
  if ('children' in node) for (const child of node.children) yield* walk(child);
}

function markdownParseCachePlugin(this: Processor, { streaming }: { streaming: boolean }): void {
  const cache = streaming ? streamingMarkdownParseCache : markdownParseCache;
  this.parser = (text) => cache(text, parseMarkdown);
}

function uncachedParserPlugin(this: Processor): void {
  this.parser = parseMarkdown;
}

/** The styles give a paragraph the direction of its first letter, unless it has one already. */
function markRightToLeft({ children }: Root): void {
  for (const paragraph of children) {
    if (paragraph.type !== 'paragraph') continue;
    const words = [...walk(paragraph)].map((node) => (node.type === 'text' ? node.value : ''));
    if (findDirection(words.join(' ')) === 'rtl') paragraph.data = { ...paragraph.data, hProperties: { dir: 'rtl' } };
  }
}

/** To the parser, `$$` means display math only on a line of its own; authors mean it everywhere. `$$$` is ours. */
function markDisplayMath(tree: Root, text: string): void {
  for (const node of walk(tree)) {
    const start = node.position?.start.offset;
    if (node.type === 'inlineMath' && text.startsWith('$$', start) && !text.startsWith('$$$', start)) {
      node.data = { ...node.data, hProperties: { className: ['language-math', 'math-display'] } };
    }
  }
}

/** A cell of a table can hold a line break in no other way, so it counts as one also where HTML is shown as text. */
function readLineBreaks(tree: Root): void {
  for (const node of walk(tree)) {
    if (node.type === 'html' && /^<br\s*\/?>$/i.test(node.value)) Object.assign(node, { type: 'break' });
  }
}

import type { Nodes, PhrasingContent } from 'mdast';

/** With a blank in the name of the file, so that the parser takes it for text. One pair of brackets may be in it too. */
const LOOSE_LINK = /(!?)\[([^[\]\n]{1,999})\]\(((?:[^()<>\n]|\([^()<>\n]{0,99}\)){1,999}\.\w+(?::\d+|#L[-\dL]+)?)\)/g;

/** Agents seldom encode the blanks in "[Report](Report March.docx)". */
export function readLooseLinks(node: Nodes): void {
  if (!('children' in node) || node.type === 'link') return;
  const split = (child: Nodes): Nodes | Nodes[] =>
    child.type === 'text' && child.value.includes('](') ? splitText(child.value) : child;
  Object.assign(node, { children: node.children.flatMap(split) });
}

function splitText(text: string): PhrasingContent[] {
  const parts: PhrasingContent[] = [];
  let end = 0;
  for (const { 0: source, 1: mark, 2: label = '', 3: url = '', index } of text.matchAll(LOOSE_LINK)) {
    const before = text.slice(end, index);
    if (before) parts.push({ type: 'text', value: before });
    parts.push(
      mark ? { type: 'image', url, alt: label } : { type: 'link', url, children: [{ type: 'text', value: label }] },
    );
    end = index + source.length;
  }
  const rest = text.slice(end);
  return rest ? [...parts, { type: 'text', value: rest }] : parts;
}

import type { Nodes, PhrasingContent } from 'mdast';

/** In no address as people copy it, but right behind one in languages that write no blank there. */
const MARKS = '，。、；：！？（）《》「」『』【】“”‘’…،؛؟«»';
/** A host may also have a Chinese word right behind it: "打开http://localhost:3000查看". */
const ADDRESS = new RegExp(
  String.raw`(?:https?://|www\.)(?:[\w.:-]+(?=[\u3040-\u9fff])|(?:\([^()\s${MARKS}]*\)|[^()\s${MARKS}])+)`,
  'gi',
);

/** To the parser, a bare address goes on to the next blank. */
export function endBareLinks(node: Nodes): void {
  if (!('children' in node)) return;
  const split = (child: Nodes): Nodes | Nodes[] => {
    if (child.type !== 'link') return child;
    const [label] = child.children;
    const isBare = label?.type === 'text' && [label.value, `http://${label.value}`].includes(child.url);
    return isBare && /^(http|www)/i.test(label.value) ? splitText(label.value) : child;
  };
  Object.assign(node, { children: node.children.flatMap(split) });
}

function splitText(text: string): PhrasingContent[] {
  const parts: PhrasingContent[] = [];
  let end = 0;
  for (const { 0: address, index } of text.matchAll(ADDRESS)) {
    if (index > end) parts.push({ type: 'text', value: text.slice(end, index) });
    const url = /^www/i.test(address) ? `http://${address}` : address;
    parts.push({ type: 'link', url, children: [{ type: 'text', value: address }] });
    end = index + address.length;
  }
  return end < text.length ? [...parts, { type: 'text', value: text.slice(end) }] : parts;
}

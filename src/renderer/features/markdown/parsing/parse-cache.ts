import type { Nodes, Root } from 'mdast';

export type Parse = (text: string) => Root;
export type ParseCache = (text: string, parse: Parse) => Root;

/** Remembers the trees of the texts used last. It hands out copies, since later steps change a tree in place. */
export function createParseCache(limit: number): ParseCache {
  const trees = new Map<string, Root>();
  return (text, parse) => {
    const tree = trees.get(text) ?? parse(text);
    trees.delete(text);
    trees.set(text, tree);
    for (const oldest of trees.keys()) {
      if (trees.size <= limit) break;
      trees.delete(oldest);
    }
    return copyNodes(tree);
  };
}

/** Only the nodes get changed, and `structuredClone` would take a third of the time of parsing again. */
function copyNodes<Node extends Nodes>(node: Node): Node {
  return 'children' in node ? { ...node, children: node.children.map(copyNodes) } : { ...node };
}

export const markdownParseCache = createParseCache(64);
/** Apart, so that the many versions of a growing text never push finished texts out. */
export const streamingMarkdownParseCache = createParseCache(4);

const BLOCKS_PER_SECTION = 24;
const LIST_ITEM = /^\s*([-+*]|\d+[.)])\s/;

/** Further blocks never move an earlier one. The pieces of a long list stay together, so that they look like one. */
export function groupIntoSections(blocks: readonly string[], blocksPerSection = BLOCKS_PER_SECTION): string[][] {
  const sections: string[][] = [];
  for (const block of blocks) {
    const last = sections.at(-1);
    if (last && (last.length < blocksPerSection || LIST_ITEM.test(block))) last.push(block);
    else sections.push([block]);
  }
  return sections;
}

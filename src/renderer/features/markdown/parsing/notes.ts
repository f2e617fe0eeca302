import type { Root } from 'mdast';
import type { Options } from 'react-markdown';
import type { TextPiece } from './pieces.ts';

type TreeOptions = NonNullable<Options['remarkRehypeOptions']>;
type RootHandler = NonNullable<NonNullable<TreeOptions['handlers']>['root']>;

/** The sanitiser gives every id its prefix. */
const TREE_OPTIONS: TreeOptions = { clobberPrefix: '' };

/** Has a piece number its footnotes as if all earlier pieces stood before it. */
export function countNotesOn({ earlierNotes, isNoteList }: Omit<TextPiece, 'text'>): TreeOptions {
  if (earlierNotes === undefined) return TREE_OPTIONS;
  const drawRoot: RootHandler = (state, node: Root) => {
    for (const label of earlierNotes.split(' ').filter(Boolean)) {
      const id = label.toUpperCase();
      const count = state.footnoteCounts.get(id) ?? 0;
      if (count === 0) state.footnoteOrder.push(id);
      state.footnoteCounts.set(id, count + 1);
    }
    if (!isNoteList) state.footnoteById.clear();
    return state.wrap(state.all(node));
  };
  return { ...TREE_OPTIONS, handlers: { root: drawRoot } };
}

import { invertedEffects } from '@codemirror/commands';
import { type EditorState, StateEffect, StateField, type Transaction } from '@codemirror/state';

export const replaceLineBreaks = StateEffect.define<readonly string[]>();

/**
 * The break after each line, so that an edit changes no other line of a file that mixes them. The last line's waits for
 * a line to follow: it outlives the deletion of all others.
 */
const lineBreaks = StateField.define<readonly string[]>({
  create: () => [],
  update(breaks, transaction) {
    const given = transaction.effects.findLast((effect) => effect.is(replaceLineBreaks))?.value;
    // An undo brings back those of its time, since when the file may have changed on the disk.
    if (given?.length === transaction.newDoc.lines) return given;
    return transaction.docChanged ? followChanges(breaks, transaction) : breaks;
  },
  provide: (field) =>
    invertedEffects.of(({ startState }) => {
      const breaks = startState.field(field);
      return areAlike(breaks) ? [] : [replaceLineBreaks.of(breaks)];
    }),
});

export const keepLineBreaks = (breaks: readonly string[]) => lineBreaks.init(() => breaks);

export const getLineBreaks = (state: EditorState) => state.field(lineBreaks);

export function readWithBreaks(state: EditorState): string {
  const breaks = state.field(lineBreaks);
  if (areAlike(breaks)) return state.doc.sliceString(0, state.doc.length, breaks[0]);
  const lines = Array.from(state.doc.iterLines(), (line, index) => (index > 0 ? breaks[index - 1] : '') + line);
  return lines.join('');
}

const areAlike = (breaks: readonly string[]) => breaks.every((each) => each === breaks[0]);

/** A new line ends like the one that it was begun in. */
function followChanges(breaks: readonly string[], { changes, startState }: Transaction): readonly string[] {
  let next: string[] = [];
  let done = 0;
  changes.iterChanges((from, to, _newFrom, _newTo, inserted) => {
    const first = startState.doc.lineAt(from).number - 1;
    const end = startState.doc.lineAt(to).number - 1;
    if (end - first === inserted.lines - 1) return;
    const replaced = breaks.slice(first, end);
    const added = Array.from({ length: inserted.lines - 1 }, (_, index) => replaced[index] ?? breaks[first] ?? '\n');
    next = next.concat(breaks.slice(done, first), added);
    done = end;
  });
  return done === 0 && next.length === 0 ? breaks : next.concat(breaks.slice(done));
}

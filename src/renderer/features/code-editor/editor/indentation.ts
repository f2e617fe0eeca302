import { indentUnit } from '@codemirror/language';
import type { EditorState } from '@codemirror/state';

const DEFAULT_UNIT = '  ';
const READ_LINES = 500;

/** New lines are indented as the others are: Python does not run a script that mixes. */
export const followIndentation = indentUnit.compute(['doc'], ({ doc }: EditorState) =>
  findIndentUnit(doc.iterLines(1, Math.min(doc.lines, READ_LINES) + 1)),
);

/** What most lines are indented by beyond the one before. */
export function findIndentUnit(lines: Iterable<string>): string {
  const counts = new Map<string, number>();
  let last = '';
  for (const line of lines) {
    if (line.trim() === '') continue;
    const indent = /^[ \t]*/.exec(line)?.[0] ?? '';
    const step = indent.startsWith(last) ? indent.slice(last.length) : '';
    // A single blank is how comments and lists are aligned.
    if (/^(\t| {2,8})$/.test(step)) counts.set(step, (counts.get(step) ?? 0) + 1);
    last = indent;
  }
  const [commonest] = [...counts].sort(([, a], [, b]) => b - a);
  return commonest?.[0] ?? DEFAULT_UNIT;
}

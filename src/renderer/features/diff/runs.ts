import type { DiffLine } from './unified-diff.ts';

/** More of them in a row hide the line that says something new. */
const MAX_MOVED_LINES = 20;

/** Neighbouring lines of a kind, for one element: a new file may have many thousands. */
export interface DiffRun extends DiffLine {
  /** The length of a long run whose lines all stand on the other side, too, as when a list was sorted. */
  movedCount?: number;
}

export function joinRuns(lines: readonly DiffLine[]): DiffRun[] {
  const moved = findMoved(lines);
  const groups: { kind: DiffLine['kind']; isMoved: boolean; texts: string[] }[] = [];
  for (const line of lines) {
    const isMoved = moved.has(line);
    const last = groups.at(-1);
    if (last?.kind === line.kind && last.isMoved === isMoved) last.texts.push(line.text);
    else groups.push({ kind: line.kind, isMoved, texts: [line.text] });
  }
  const runs: DiffRun[] = [];
  for (const { kind, isMoved, texts } of groups) {
    const text = texts.join('\n');
    const last = runs.at(-1);
    if (isMoved && texts.length > MAX_MOVED_LINES) runs.push({ kind, text, movedCount: texts.length });
    else if (last?.kind === kind && !last.movedCount) last.text += `\n${text}`;
    else runs.push({ kind, text });
  }
  return runs;
}

/** Each removed line whose text is added elsewhere, with that one. A text that goes twice and comes once moves once. */
function findMoved(lines: readonly DiffLine[]): Set<DiffLine> {
  const removed = Map.groupBy(
    lines.filter(({ kind }) => kind === 'removed'),
    ({ text }) => text.slice(1),
  );
  const moved = new Set<DiffLine>();
  for (const line of lines) {
    const partner = line.kind === 'added' ? removed.get(line.text.slice(1))?.pop() : undefined;
    if (partner) moved.add(line).add(partner);
  }
  return moved;
}

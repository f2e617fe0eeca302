import { useMemo } from 'react';
import { showDirectionSigns } from '../../../common/direction-signs.ts';
import styles from './DiffView.module.css';
import type { DiffLine } from './unified-diff.ts';

export function DiffView({ lines }: { lines: readonly DiffLine[] }) {
  const runs = useMemo(() => joinRuns(lines), [lines]);
  return (
    <pre className={styles.diff} data-testid="diff-view">
      {[...runs.entries()].map(([place, { kind, text }]) => (
        <span key={place} data-kind={kind}>
          {showDirectionSigns(text)}
        </span>
      ))}
    </pre>
  );
}

export function DiffCounts({ insertions, deletions }: { insertions: number; deletions: number }) {
  return (
    <span className={styles.counts} dir="ltr">
      {insertions > 0 && <span className={styles.insertions}>+{insertions}</span>}
      {deletions > 0 && <span className={styles.deletions}>-{deletions}</span>}
    </span>
  );
}

/** One element for neighbouring lines of a kind: a new file may have many thousands. */
function joinRuns(lines: readonly DiffLine[]): DiffLine[] {
  const runs: DiffLine[] = [];
  for (const { kind, text } of lines) {
    const last = runs.at(-1);
    if (last?.kind === kind) last.text += `\n${text}`;
    else runs.push({ kind, text });
  }
  return runs;
}

/*
 * Draws the lines of a diff as one element per run instead of one per line, and the counts of
 * added and removed lines. Long runs of moved lines are folded behind a summary.
 */
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { showDirectionSigns } from '../../../common/direction-signs.ts';
import styles from './DiffView.module.css';
import { type DiffRun, joinRuns } from './runs.ts';
import type { DiffLine } from './unified-diff.ts';

export function DiffView({ lines }: { lines: readonly DiffLine[] }) {
  const runs = useMemo(() => joinRuns(lines), [lines]);
  return (
    <pre className={styles.diff} data-testid="diff-view">
      {[...runs.entries()].map(([place, run]) => (
        <Run key={place} {...run} />
      ))}
    </pre>
  );
}

function Run({ kind, text: written, movedCount }: DiffRun) {
  const { t } = useTranslation();
  const text = showDirectionSigns(written);
  // `joinRuns` sets the count only on runs of more than 20 moved lines; other runs stay open.
  if (!movedCount) return <span data-kind={kind}>{text}</span>;
  return (
    <details data-kind={kind}>
      <summary>{t('messages.movedLines', { count: movedCount })}</summary>
      {text}
    </details>
  );
}

/**
 * A count of zero is left out: 3 and 0 show just "+3".
 */
export function DiffCounts({ insertions, deletions }: { insertions: number; deletions: number }) {
  return (
    <span className={styles.counts} dir="ltr">
      {insertions > 0 && <span className={styles.insertions}>+{insertions}</span>}
      {deletions > 0 && <span className={styles.deletions}>-{deletions}</span>}
    </span>
  );
}

/*
 * Draws one file of a diff: a header with path and counts, then its lines in one column or two.
 * `Rows` turns the lines into elements, through `pairLines` when side by side, and cuts them into
 * runs. Each line ends up in `Line`, which asks `markWords` for the pieces to highlight.
 */
import { memo, type ReactNode, useMemo } from 'react';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { DiffCounts } from '../DiffView.tsx';
import { type FileDiff, markWords, type NumberedLine, pairLines } from './file-diffs.ts';
import styles from './viewer.module.css';

/** The browser lays out only the runs that are in view. */
const ROWS_PER_RUN = 100;

interface FileDiffViewProps {
  file: FileDiff;
  isSideBySide: boolean;
  headerExtra?: ReactNode;
}

export function FileDiffView({ file, isSideBySide, headerExtra }: FileDiffViewProps) {
  return (
    <section className={styles.file} data-testid="diff-file">
      <header className={styles.header}>
        <EllipsisText className={styles.path}>{file.path}</EllipsisText>
        <DiffCounts {...file} />
        {headerExtra}
      </header>
      <Rows lines={file.lines} isSideBySide={isSideBySide} />
    </section>
  );
}

/**
 * Memoized, so a new `headerExtra` does not redraw the rows as long as `lines` is the same array.
 */
const Rows = memo(function Rows({ lines, isSideBySide }: { lines: NumberedLine[]; isSideBySide: boolean }) {
  const runs = useMemo(() => {
    const rows = isSideBySide ? pairLines(lines).map(drawPair) : lines.map(drawLine);
    // 250 rows become runs of 100, 100 and 50; without rows there is no run.
    return Array.from({ length: Math.ceil(rows.length / ROWS_PER_RUN) }, (_, run) =>
      rows.slice(run * ROWS_PER_RUN, (run + 1) * ROWS_PER_RUN),
    );
  }, [lines, isSideBySide]);
  // Each run reserves one line height per row until it is laid out, which keeps the scrollbar
  // about right.
  return [...runs.entries()].map(([place, rows]) => (
    <div key={place} className={styles.run} style={{ containIntrinsicBlockSize: `auto ${rows.length}lh` }}>
      {rows}
    </div>
  ));
});

function drawLine(line: NumberedLine, place: number) {
  return <Line key={place} line={line} numbers={[line.oldNumber, line.newNumber]} />;
}

function drawPair([before, after]: [NumberedLine?, NumberedLine?], place: number) {
  // `pairLines` puts a hunk line into both places of its row, so it is drawn once, across both
  // columns.
  if (before?.kind === 'hunk') return drawLine(before, place);
  return (
    <div key={place} className={styles.pair}>
      <Line line={before} numbers={[before?.oldNumber]} />
      <Line line={after} numbers={[after?.newNumber]} />
    </div>
  );
}

/** Numbers and signs are drawn by the stylesheet, so that a selection holds only the text. */
function Line({ line, numbers }: { line?: NumberedLine; numbers: (number | undefined)[] }) {
  const words = line ? [...markWords(line).entries()] : [];
  // A side without a line becomes a `gap`; its number is undefined, so `data-number` is left off.
  return (
    <div className={styles.line} data-kind={line?.kind ?? 'gap'}>
      {line?.kind !== 'hunk' && [...numbers.entries()].map(([side, number]) => <i key={side} data-number={number} />)}
      <span translate="no">
        {words.map(([place, { text, isChanged }]) => (isChanged ? <mark key={place}>{text}</mark> : text))}
      </span>
    </div>
  );
}

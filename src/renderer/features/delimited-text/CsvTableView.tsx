/*
 * Shows delimited text as a table whose first row is the header. The delimiter is settled first,
 * then the parser returns rows of equal length along with two flags. Invalid text gives a note in
 * place of the table; truncated text gives the table with a note below it.
 */
import { clsx } from 'clsx';
import { memo } from 'react';
import { useTranslation } from 'react-i18next';
import styles from './CsvTableView.module.css';
import { findDelimiter, parseDelimitedText } from './parse.ts';

interface CsvTableViewProps {
  text: string;
  fileName: string;
  mimeType?: string;
  fullHeight?: boolean;
}

/** The first rows of text whose cells are separated by commas, semicolons or tabs. */
export const CsvTableView = memo(function CsvTableView({
  text,
  fileName,
  mimeType = '',
  fullHeight,
}: CsvTableViewProps) {
  const { t } = useTranslation();
  // Tabs are recognised by the file name or type alone, since `findDelimiter` chooses only between
  // comma and semicolon. The prefix test also accepts a type with parameters, such as a charset.
  const hasTabs = /\.tsv$/i.test(fileName) || mimeType.startsWith('text/tab-separated-values');
  const { rows, truncated, invalid } = parseDelimitedText(text, hasTabs ? '\t' : findDelimiter(text));
  // Empty text has no rows, so `header` is undefined and no table is drawn.
  const [header, ...body] = rows;
  return (
    <div className={clsx(styles.view, fullHeight ? styles.fullHeight : styles.framed)} data-testid="csv-table">
      {!invalid && (
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll the table
        <section className={styles.scroller} aria-label={fileName} tabIndex={0}>
          {header && (
            <table>
              <thead>
                <Row cells={header} Cell="th" />
              </thead>
              <tbody>
                {[...body.entries()].map(([place, cells]) => (
                  <Row key={place} cells={cells} Cell="td" />
                ))}
              </tbody>
            </table>
          )}
        </section>
      )}
      {(invalid || truncated) && (
        <p className={styles.note} role="status">
          {invalid && `${t('conversation.taskSurface.previewFailed')} `}
          {t('conversation.taskSurface.documentDownload')}
        </p>
      )}
    </div>
  );
});

/**
 * Cells are keyed by their place, because texts may repeat within a row. Only header cells get a
 * `scope`, which ties them to their column.
 */
function Row({ cells, Cell }: { cells: string[]; Cell: 'th' | 'td' }) {
  return (
    <tr>
      {[...cells.entries()].map(([place, cell]) => (
        <Cell key={place} scope={Cell === 'th' ? 'col' : undefined}>
          {cell}
        </Cell>
      ))}
    </tr>
  );
}

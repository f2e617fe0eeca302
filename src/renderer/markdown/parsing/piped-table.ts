import { parseMarkdown } from './syntax.ts';

const ROWS_PER_GROUP = 8;

interface PipedTable {
  /** The line of titles and the line of dashes. */
  head: string;
  /** Past the last row. */
  end: number;
}

/** The table at the very start of a text, as far as its lines begin with a pipe. Only its head is parsed. */
export function readPipedTable(text: string): PipedTable | undefined {
  const head = /^\|[^\n]*\n\|[-:| \t]*\n/.exec(text)?.[0];
  if (!head || parseMarkdown(head).children[0]?.type !== 'table') return undefined;
  const lastBreak = text.search(/\n(?!\|)/);
  return { head, end: lastBreak < 0 ? text.length : lastBreak + 1 };
}

/** Cuts a text that is one table into small tables with the same head. As it grows, only the last one changes. */
export function groupTableRows(text: string): string[] | undefined {
  const table = readPipedTable(text);
  if (!table || text.slice(table.end).trim()) return undefined;
  const groups = text
    .slice(table.head.length, table.end)
    .match(new RegExp(`(?:[^\\n]+\\n?){1,${ROWS_PER_GROUP}}`, 'g'));
  return (groups ?? ['']).map((rows) => table.head + rows);
}

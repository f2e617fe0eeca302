const ROWS_PER_GROUP = 8;

interface PipedTable {
  /** The line of titles and the line of dashes. */
  head: string;
  /** Past the last row. */
  end: number;
}

/** The table at the very start of a text, as far as its lines begin with a pipe, read without the parser. */
export function readPipedTable(text: string): PipedTable | undefined {
  const [head, titles = '', dashes = ''] = /^(\|[^\n]*)\n(\|[-:| \t]*)\n/.exec(text) ?? [];
  const columns = splitCells(dashes);
  const isTable = columns.length === splitCells(titles).length && columns.every((cell) => /^\s*:?-+:?\s*$/.test(cell));
  if (!head || !isTable || titles.trim() === '|') return undefined;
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

export function splitCells(row: string): string[] {
  return row.replace(/^\||\|\s*$/g, '').split(/(?<!\\)\|/);
}

const CSV_MAX_ROWS = 200;
const CSV_MAX_COLUMNS = 50;
const CSV_MAX_CELL_CHARS = 8_192;

export interface DelimitedText {
  /** All of one length. */
  rows: string[][];
  /** A limit was reached with text left over. */
  truncated: boolean;
  invalid: boolean;
}

/**
 * Excel writes semicolons wherever the comma is a decimal sign. The first line tells, since later text may hold either.
 * One of its titles may have a comma, too, as in "Amount, net".
 */
export function findDelimiter(text: string): ',' | ';' {
  const [titles = ''] = text
    .slice(0, CSV_MAX_CELL_CHARS)
    .replace(/"[^"]*"|(?<=\d),(?=\d)/g, '')
    .split(/[\r\n]/, 1);
  return titles.split(';').length > titles.replace(', ', ' ').split(',').length ? ';' : ',';
}

/** Reads no more than a table can show, however long the text. */
export function parseDelimitedText(text: string, delimiter = ','): DelimitedText {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let quote: 'none' | 'open' | 'closed' = 'none';
  let [truncated, invalid] = [false, false];

  for (let at = text.startsWith('\uFEFF') ? 1 : 0; at < text.length && !truncated && !invalid; at++) {
    const character = text[at];
    if (quote === 'open') {
      if (character !== '"') cell += character;
      else if (text[at + 1] === '"') cell += text[++at];
      else quote = 'closed';
    } else if (character === delimiter) {
      truncated = row.push(cell) === CSV_MAX_COLUMNS;
      [cell, quote] = ['', 'none'];
    } else if (character === '\n' || character === '\r') {
      if (character === '\r' && text[at + 1] === '\n') at++;
      truncated = rows.push([...row, cell]) === CSV_MAX_ROWS && at + 1 < text.length;
      [row, cell, quote] = [[], '', 'none'];
    } else if (quote === 'closed') invalid = character !== ' ' && character !== '\t';
    else if (character === '"' && cell === '') quote = 'open';
    else cell += character;
    truncated ||= cell.length >= CSV_MAX_CELL_CHARS;
  }

  invalid ||= quote === 'open' && !truncated;
  if (!invalid && (cell || row.length > 0 || quote === 'closed')) {
    rows.push(row.length < CSV_MAX_COLUMNS ? [...row, cell] : row);
  }
  const length = Math.max(0, ...rows.map((cells) => cells.length));
  return { rows: rows.map((cells) => Array.from({ length }, (_, index) => cells[index] ?? '')), truncated, invalid };
}

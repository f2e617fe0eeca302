type Rows = readonly (readonly string[])[];

/** By it a spreadsheet knows the text to be UTF-8. */
const BYTE_ORDER_MARK = '\uFEFF';
// biome-ignore lint/suspicious/noControlCharactersInRegex: a spreadsheet skips them on its way to a formula
const FORMULA_START = /^([\s\u0000-\u001f]*[=+@-]|[\t\r\n])/;
/** Spreadsheets would take "'-1200" for a word, and leave it out of a sum. A lone dash stands for nothing. */
const SIGNED_NUMBER = /^[+-](\s?\d[\d.,'’\s]*[%‰\p{Sc}]?)?$/u;

export function toCsvText(rows: Rows): string {
  return BYTE_ORDER_MARK + rows.map((cells) => cells.map(quoteCell).join(',')).join('\r\n');
}

export function toTabSeparatedText(rows: Rows): string {
  return rows.map((cells) => cells.map((cell) => cell.replaceAll('\n', ' ')).join('\t')).join('\n');
}

function quoteCell(cell: string): string {
  const inert = FORMULA_START.test(cell) && !SIGNED_NUMBER.test(cell) ? `'${cell}` : cell;
  return `"${inert.replaceAll('"', '""')}"`;
}

import type { Cell, CellOffset, Drawing, GridSize, Workbook, Worksheet } from '@jsfkit/types';
import { emuToPx } from '@jsfkit/utils';
import { drawCell } from './cell.ts';
import { MAX_CELLS } from './cut-sheet.ts';

const MAX_COLUMNS = 200;
const LEAST = { rows: 30, columns: 8 };
const HEADING = { widthPx: 44, heightPx: 20 };

/** Counted from 0. */
type Place = [row: number, column: number];

/** One sheet as HTML, with its pictures. Of a very large one, the first rows and columns. */
export function drawSheet(sheet: Worksheet, workbook: Workbook, language?: string): string {
  const cells = new Map(Object.entries(sheet.cells).map(([id, cell]) => [String(parsePlace(id)), cell]));
  const used = measure(sheet);
  const columnCount = Math.min(Math.max(used.columns, LEAST.columns), MAX_COLUMNS);
  const rowCount = Math.min(Math.max(used.rows, LEAST.rows), Math.floor(MAX_CELLS / columnCount));
  const widths = listSizes(sheet.columns, columnCount, sheet.defaults?.colWidth ?? 65);
  // Heights come in points.
  const heights = listSizes(sheet.rows, rowCount, sheet.defaults?.rowHeight ?? 15).map((size) =>
    Math.round((size * 4) / 3),
  );
  const [columns, rows] = [listShown(widths), listShown(heights)];
  const spans = findSpans(sheet.merges ?? [], rows, columns);

  function drawPlace(row: number, column: number, position: number): string {
    const span = spans.get(String([row, column]));
    if (span === null) return '';
    const cell: Cell | undefined = cells.get(span?.source ?? String([row, column]));
    const { css, text, isNumber } = cell ? drawCell(cell, workbook, language) : { css: '', text: '' };
    const attributes = `${span?.attributes ?? ''}${isNumber ? ` data-number-in="${position}"` : ''}`;
    return `<td${attributes}${css && ` style="${escapeHtml(css)}"`}>${escapeHtml(text)}</td>`;
  }

  const headings = columns.map(
    (column) => `<th style="width:${(widths[column] ?? 0) - 7}px">${nameColumn(column)}</th>`,
  );
  const body = rows.map(
    (row) =>
      `<tr style="height:${heights[row]}px"><th>${row + 1}</th>${columns.map((column, position) => drawPlace(row, column, position)).join('')}</tr>`,
  );
  const pictures = (sheet.drawings ?? []).map((drawing) => drawPictures(drawing, workbook, widths, heights));
  const isCut = used.rows > rowCount || used.columns > columnCount;
  const shown = `A1:${nameColumn(columnCount - 1)}${rowCount} / A1:${nameColumn(used.columns - 1)}${used.rows}`;
  return `<div class="sheet"><table style="width:${HEADING.widthPx + sum(widths)}px">
<thead><tr style="height:${HEADING.heightPx}px"><th style="width:${HEADING.widthPx - 7}px"></th>${headings.join('')}</tr></thead>
<tbody>${body.join('')}</tbody></table>${pictures.join('')}${isCut ? `<p>… ${shown}</p>` : ''}</div>`;
}

function measure({ cells, drawings = [] }: Worksheet): { rows: number; columns: number } {
  const filled = Object.entries(cells).flatMap(([id, { v, f }]) => (v == null && !f ? [] : [parsePlace(id)]));
  const corners = drawings.flatMap(({ anchor }): Place[] => {
    const corner = anchor.type === 'twoCell' ? anchor.to : anchor.type === 'oneCell' ? anchor.from : undefined;
    return corner ? [[corner.row, corner.col]] : [];
  });
  return [...filled, ...corners].reduce(
    ({ rows, columns }, [row, column]) => ({ rows: Math.max(rows, row + 1), columns: Math.max(columns, column + 1) }),
    { rows: 0, columns: 0 },
  );
}

/** By place: what the first visible cell of a merged range spans, and null for the others. */
function findSpans(merges: readonly string[], rows: number[], columns: number[]) {
  const spans = new Map<string, { attributes: string; source: string } | null>();
  for (const merge of merges) {
    const [first = '', last = first] = merge.split(':');
    const [[top, left], [bottom, right]] = [parsePlace(first), parsePlace(last)];
    const ownRows = rows.filter((row) => row >= top && row <= bottom);
    const ownColumns = columns.filter((column) => column >= left && column <= right);
    for (const row of ownRows) for (const column of ownColumns) spans.set(String([row, column]), null);
    const attributes = ` rowspan="${ownRows.length}" colspan="${ownColumns.length}"`;
    spans.set(String([ownRows[0], ownColumns[0]]), { attributes, source: String([top, left]) });
  }
  return spans;
}

function drawPictures({ anchor, content }: Drawing, { images }: Workbook, widths: number[], heights: number[]): string {
  const locate = ({ row, rowOff, col, colOff }: CellOffset) => ({
    x: sum(widths.slice(0, col)) + emuToPx(colOff),
    y: sum(heights.slice(0, row)) + emuToPx(rowOff),
  });
  const from =
    anchor.type === 'absolute' ? { x: emuToPx(anchor.pos.x), y: emuToPx(anchor.pos.y) } : locate(anchor.from);
  const to =
    anchor.type === 'twoCell'
      ? locate(anchor.to)
      : { x: from.x + emuToPx(anchor.ext.cx), y: from.y + emuToPx(anchor.ext.cy) };
  const box = `left:${HEADING.widthPx + from.x}px;top:${HEADING.heightPx + from.y}px;width:${to.x - from.x}px;height:${to.y - from.y}px`;
  return content
    .filter((graphic) => graphic.type === 'bitmap')
    .map(
      ({ mediaId, desc = '' }) =>
        `<img src="${escapeHtml(images?.[mediaId] ?? '')}" alt="${escapeHtml(desc)}" style="${box}">`,
    )
    .join('');
}

function listSizes(ranges: readonly GridSize[] = [], count: number, usual: number): number[] {
  const sizes = new Array<number>(count).fill(usual);
  for (const { start, end, size = usual } of ranges) sizes.fill(size, start - 1, end);
  return sizes;
}

/** What is hidden has no size. */
function listShown(sizes: number[]): number[] {
  return sizes.flatMap((size, index) => (size > 0 ? index : []));
}

function parsePlace(id: string): Place {
  const [, letters = '', digits] = /^([A-Z]+)(\d+)$/.exec(id) ?? [];
  return [Number(digits) - 1, [...letters].reduce((column, letter) => column * 26 + letter.charCodeAt(0) - 64, 0) - 1];
}

function nameColumn(column: number): string {
  return (column >= 26 ? nameColumn(Math.floor(column / 26) - 1) : '') + String.fromCharCode(65 + (column % 26));
}

function sum(numbers: number[]): number {
  return numbers.reduce((total, value) => total + value, 0);
}

function escapeHtml(text: string): string {
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}

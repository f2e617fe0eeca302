import type { Cell, CellOffset, Drawing, GridSize, Workbook, Worksheet } from '@jsfkit/types';
import { emuToPx } from '@jsfkit/utils';
import { createCellDrawer } from './cell.ts';

const MAX_COLUMNS = 200;
const LEAST = { rows: 30, columns: 8 };
const HEADING = { widthPx: 44, heightPx: 20 };
/** Laying out so many holds up the page for a moment. */
const CELLS_PER_GROUP = 1_000;

/** Counted from 0. */
type Place = [row: number, column: number];

/** One sheet as HTML, with its pictures. Of a very large one, the first rows and columns. */
export function drawSheet(sheet: Worksheet, workbook: Workbook, maxCells: number, language?: string): string {
  const used = measure(sheet);
  const columnCount = Math.min(Math.max(used.columns, LEAST.columns), MAX_COLUMNS);
  const rowCount = Math.min(Math.max(used.rows, LEAST.rows), Math.floor(maxCells / columnCount));
  const widths = listSizes(sheet.columns, columnCount, sheet.defaults?.colWidth ?? 65);
  // Heights come in points.
  const heights = listSizes(sheet.rows, rowCount, sheet.defaults?.rowHeight ?? 15).map((size) =>
    Math.round((size * 4) / 3),
  );
  const [columns, rows] = [listShown(widths), listShown(heights)];
  const { spans, joined } = findSpans(sheet.merges ?? [], heights, widths);
  const names = widths.map((_, column) => nameColumn(column));
  const { draw, describeLooks } = createCellDrawer(workbook, language);
  /** By column, the cell whose number needs the most room. */
  const widest: { room: number; html: string }[] = [];

  function drawPlace(row: number, column: number): string {
    const span = spans.get(`${row},${column}`);
    if (span === null) return '';
    const cell: Cell | undefined = sheet.cells[span?.source ?? `${names[column]}${row + 1}`];
    if (!cell) return `<td${span?.attributes ?? ''}></td>`;
    const { className, text, room } = draw(cell);
    const html = `${className && ` class="${className}"`}>${escapeHtml(text)}</td>`;
    if (!span && room > (widest[column]?.room ?? 0)) widest[column] = { room, html: `<td${html}` };
    return `<td${span?.attributes ?? ''}${html}`;
  }

  const drawRow = (row: number) =>
    `<tr style="height:${heights[row]}px"><th>${row + 1}</th>${columns.map((column) => drawPlace(row, column)).join('')}</tr>`;
  const body = groupRows(rows, joined, CELLS_PER_GROUP / columns.length).map(
    (group) =>
      `<tbody style="contain-intrinsic-height:auto ${sum(group.map((row) => heights[row] ?? 0)) + 1}px">${group.map(drawRow).join('')}</tbody>`,
  );
  const pictures = (sheet.drawings ?? []).map((drawing) => drawPictures(drawing, workbook, widths, heights));
  const isCut = used.rows > rowCount || used.columns > columnCount;
  const shown = `A1:${nameColumn(columnCount - 1)}${rowCount} / A1:${nameColumn(used.columns - 1)}${used.rows}`;
  return `<style>${describeLooks()}</style>
<div class="sheet"><table style="width:${HEADING.widthPx + sum(widths)}px">
<colgroup>${[HEADING.widthPx, ...columns.map((column) => widths[column])].map((width) => `<col style="width:${width}px">`).join('')}</colgroup>
<thead><tr style="height:${HEADING.heightPx}px"><th></th>${columns.map((column) => `<th>${names[column]}</th>`).join('')}</tr>
<tr class="widest"><th></th>${columns.map((column) => widest[column]?.html ?? '<td></td>').join('')}</tr></thead>
${body.join('')}</table>${pictures.join('')}${isCut ? `<p>… ${shown}</p>` : ''}</div>`;
}

function measure({ cells, drawings = [] }: Worksheet): { rows: number; columns: number } {
  const used = { rows: 0, columns: 0 };
  const include = ([row, column]: Place) => {
    used.rows = Math.max(used.rows, row + 1);
    used.columns = Math.max(used.columns, column + 1);
  };
  for (const id in cells) if (cells[id]?.v != null || cells[id]?.f) include(parsePlace(id));
  for (const { anchor } of drawings) {
    const corner = anchor.type === 'twoCell' ? anchor.to : anchor.type === 'oneCell' ? anchor.from : undefined;
    if (corner) include([corner.row, corner.col]);
  }
  return used;
}

/**
 * By place: what the first visible cell of a merged range spans, and null for the others. The rows into which a range
 * reaches from above are `joined`.
 */
function findSpans(merges: readonly string[], heights: number[], widths: number[]) {
  const spans = new Map<string, { attributes: string; source: string } | null>();
  const joined = new Set<number>();
  for (const merge of merges) {
    const [first = '', last = first] = merge.split(':');
    const [[top, left], [bottom, right]] = [parsePlace(first), parsePlace(last)];
    const [rows, columns] = [listShown(heights, top, bottom), listShown(widths, left, right)];
    for (const row of rows) for (const column of columns) spans.set(`${row},${column}`, null);
    for (const row of rows.slice(1)) joined.add(row);
    const attributes = ` rowspan="${rows.length}" colspan="${columns.length}"`;
    spans.set(`${rows[0]},${columns[0]}`, { attributes, source: first });
  }
  return { spans, joined };
}

/** The page lays out each group by itself, so no merged range reaches from one into the next. */
function groupRows(rows: number[], joined: ReadonlySet<number>, usualLength: number): number[][] {
  const groups: number[][] = [];
  for (const row of rows) {
    const group = groups.at(-1);
    if (group && (group.length < usualLength || joined.has(row))) group.push(row);
    else groups.push([row]);
  }
  return groups;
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
function listShown(sizes: number[], from = 0, to = sizes.length - 1): number[] {
  const shown: number[] = [];
  for (let index = from; index <= to && index < sizes.length; index += 1)
    if ((sizes[index] ?? 0) > 0) shown.push(index);
  return shown;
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

import { textOfCell } from '../workbook/cell.ts';
import { openWorkbook } from '../workbook/open.ts';
import { openParts } from './parts.ts';

/** Each row with the names of its filled cells: a sheet may hold one cell in the last of its 16,384 columns. */
export async function readWorkbook(bytes: Buffer): Promise<string> {
  const workbook = await openWorkbook(bytes);
  const sheets = workbook.sheets.map(({ name, cells }) => {
    let lastRow: string | undefined;
    const texts = Object.entries(cells).map(([id, cell]) => {
      const text = textOfCell(cell, workbook);
      if (!text) return '';
      const row = id.replace(/\D/g, '');
      const mark = row === lastRow ? ' | ' : '\n';
      lastRow = row;
      return `${mark}${id}: ${text}`;
    });
    return `[Sheet ${name}]${texts.join('')}\n`;
  });
  const { readAll } = await openParts(bytes);
  return sheets.join('\n') + (await readAll('Text boxes', /^xl\/drawings\/drawing\d+\.xml$/));
}

import { convertBinary } from '@borgar/xlsx-convert';
import { textOfCell } from '../workbook/cell.ts';

/** Each row with the names of its filled cells: a sheet may hold one cell in the last of its 16,384 columns. */
export async function readWorkbook(bytes: Buffer): Promise<string> {
  const workbook = await convertBinary(bytes, 'workbook.xlsx', { cellFormulas: true });
  return workbook.sheets
    .map(({ name, cells }) => {
      const rows = new Map<string, string[]>();
      for (const [id, cell] of Object.entries(cells)) {
        const text = textOfCell(cell, workbook);
        const row = id.replace(/\D/g, '');
        if (text) rows.set(row, [...(rows.get(row) ?? []), `${id}: ${text}`]);
      }
      return `[Sheet ${name}]\n${[...rows.values()].map((row) => `${row.join(' | ')}\n`).join('')}`;
    })
    .join('\n');
}

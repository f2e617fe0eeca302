import { repackDocument } from '../repack.ts';
import { cutSheet } from './cut-sheet.ts';
import { openWorkbook } from './open.ts';
import { drawSheet } from './sheet.ts';

/** The sheets as JSON, each with its first cells. Numbers and dates are written as in that language. */
export async function convertWorkbook(document: Buffer, maxCells: number, language?: string): Promise<string> {
  const workbook = await openWorkbook(await repackDocument(document, (part) => cutSheet(part, maxCells)));
  const sheets = workbook.sheets.filter((sheet) => !sheet.hidden);
  return JSON.stringify(
    sheets.map((sheet) => ({ name: sheet.name, html: drawSheet(sheet, workbook, maxCells, language) })),
  );
}

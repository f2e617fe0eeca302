import { openWorkbook } from './open.ts';
import { drawSheet } from './sheet.ts';

/** The sheets as JSON, with numbers and dates as they are written in that language. */
export async function convertWorkbook(bytes: Buffer, language?: string): Promise<string> {
  const workbook = await openWorkbook(bytes);
  const sheets = workbook.sheets.filter((sheet) => !sheet.hidden);
  return JSON.stringify(sheets.map((sheet) => ({ name: sheet.name, html: drawSheet(sheet, workbook, language) })));
}

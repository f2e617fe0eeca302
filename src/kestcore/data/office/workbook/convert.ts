import { convertBinary } from '@borgar/xlsx-convert';
import { drawSheet } from './sheet.ts';

/** The sheets as JSON, with numbers and dates as they are written in that language. */
export async function convertWorkbook(bytes: Buffer, language?: string): Promise<string> {
  // What a merged cell covers is left out when it is drawn. The library would compare each cell with each merged one.
  const workbook = await convertBinary(bytes, 'workbook.xlsx', { skipMerged: false, cellFormulas: true });
  const sheets = workbook.sheets.filter((sheet) => !sheet.hidden);
  return JSON.stringify(sheets.map((sheet) => ({ name: sheet.name, html: drawSheet(sheet, workbook, language) })));
}

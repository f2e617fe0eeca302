import { convertBinary } from '@borgar/xlsx-convert';

export function openWorkbook(bytes: Buffer) {
  // To leave out what merged cells cover, the library would compare each cell with each merged one.
  return convertBinary(bytes, 'workbook.xlsx', { skipMerged: false, cellFormulas: true });
}

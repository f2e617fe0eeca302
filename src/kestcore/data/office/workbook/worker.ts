import { parentPort, workerData } from 'node:worker_threads';
import { convertBinary } from '@borgar/xlsx-convert';
import { drawSheet } from './sheet.ts';

const workbook = await convertBinary(Buffer.from(workerData), 'workbook.xlsx');
const sheets = workbook.sheets.filter((sheet) => !sheet.hidden);
parentPort?.postMessage(
  JSON.stringify(sheets.map((sheet) => ({ name: sheet.name, html: drawSheet(sheet, workbook) }))),
);

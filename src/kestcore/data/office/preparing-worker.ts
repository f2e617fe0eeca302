import { parentPort, workerData } from 'node:worker_threads';
import type { OfficeDocumentType } from '../../../common/records/office.ts';
import { repackDocument } from './repack.ts';
import { cutSheet } from './workbook/cut-sheet.ts';

const { type, bytes, language }: { type: OfficeDocumentType; bytes: Uint8Array; language?: string } = workerData;

async function prepare(document: Buffer): Promise<string | Uint8Array> {
  if (type !== 'excel') return repackDocument(document);
  const { convertWorkbook } = await import('./workbook/convert.ts');
  return convertWorkbook(await repackDocument(document, cutSheet), language);
}

parentPort?.postMessage(await prepare(Buffer.from(bytes)));

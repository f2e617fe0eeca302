/*
 * Prepares one office document on a thread of its own: the order arrives as workerData, and one
 * message carries the result back.
 */
import { parentPort, workerData } from 'node:worker_threads';
import type { OfficeDocumentType } from '../../../common/records/office.ts';
import { repackDocument } from './repack.ts';

export interface PreparingOrder {
  type: OfficeDocumentType;
  bytes: Uint8Array;
  /** How many cells of each sheet are shown. */
  maxCells: number;
  language: string | undefined;
}

const { type, bytes, maxCells, language }: PreparingOrder = workerData;

async function prepare(document: Buffer): Promise<string | Uint8Array> {
  if (type !== 'excel') return repackDocument(document);
  // Only a workbook loads the converter, and only it heeds maxCells and language.
  return (await import('./workbook/convert.ts')).convertWorkbook(document, maxCells, language);
}

parentPort?.postMessage(await prepare(Buffer.from(bytes)));

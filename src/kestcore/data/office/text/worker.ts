import { parentPort, workerData } from 'node:worker_threads';
import { repackDocument } from '../repack.ts';
import type { ReadableType } from './read.ts';

/** A longer text would hold up whoever receives it. */
const MAX_LENGTH = 20_000_000;

const { type, bytes }: { type: ReadableType; bytes: Uint8Array } = workerData;

async function readText(packed: Buffer): Promise<string> {
  if (type === 'pdf') return (await import('./pdf.ts')).readPdf(packed);
  // With a password, a document is no archive.
  if (packed.toString('latin1', 0, 2) !== 'PK') throw new Error('It is empty, damaged or protected by a password');
  const document = await repackDocument(packed);
  switch (type) {
    case 'word':
      return (await import('./word.ts')).readWord(document);
    case 'excel':
      return (await import('./workbook.ts')).readWorkbook(document);
    case 'ppt':
      return (await import('./presentation.ts')).readPresentation(document);
  }
}

const text = await readText(Buffer.from(bytes));
parentPort?.postMessage(text.length > MAX_LENGTH ? `${text.slice(0, MAX_LENGTH)}\n[The rest is left out]` : text);

import { basename, extname } from 'node:path';
import { findContentType } from '../../../../common/preview-extensions.ts';
import { rootMessage } from '../../../../common/values.ts';
import { runLimitedWorker } from '../../../base/limited-worker.ts';
import { readWhole } from '../../files/content.ts';

export type ReadableType = 'pdf' | 'word' | 'excel' | 'ppt';

/** The text of a document, and nothing for a file that is none. */
export async function readDocumentText(path: string, signal: AbortSignal): Promise<string | undefined> {
  const type = findContentType(extname(path).slice(1).toLowerCase());
  if (type !== 'pdf' && type !== 'word' && type !== 'excel' && type !== 'ppt') return undefined;
  const bytes = await readWhole(path);
  const worker = new URL('./worker.ts', import.meta.url);
  try {
    return await runLimitedWorker(worker, { type, bytes }, signal);
  } catch (cause) {
    signal.throwIfAborted();
    throw new Error(`${basename(path)} could not be read: ${rootMessage(cause)}`, { cause });
  }
}

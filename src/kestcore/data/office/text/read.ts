import { basename, extname } from 'node:path';
import { findContentType } from '../../../../common/preview-extensions.ts';
import { rootMessage } from '../../../../common/values.ts';
import { runLimitedWorker } from '../../../base/limited-worker.ts';
import { readWhole, statRegularFile } from '../../files/content.ts';

export type ReadableType = 'pdf' | 'word' | 'excel' | 'ppt';

/** Converting a long document takes seconds, and it is asked for page by page. */
let latest: { version: string; text: string } | undefined;

export function documentTypeOf(path: string): ReadableType | undefined {
  const type = findContentType(extname(path).slice(1).toLowerCase());
  return type === 'pdf' || type === 'word' || type === 'excel' || type === 'ppt' ? type : undefined;
}

/** The text of a document, and nothing for a file that is none. */
export async function readDocumentText(path: string, signal: AbortSignal): Promise<string | undefined> {
  const type = documentTypeOf(path);
  if (!type) return undefined;
  const { mtimeMs, size } = await statRegularFile(path);
  const version = JSON.stringify([path, mtimeMs, size]);
  if (latest?.version === version) return latest.text;
  const bytes = await readWhole(path);
  const worker = new URL('./worker.ts', import.meta.url);
  try {
    latest = { version, text: String(await runLimitedWorker(worker, { type, bytes }, signal)) };
    return latest.text;
  } catch (cause) {
    signal.throwIfAborted();
    throw new Error(`${basename(path)} could not be read: ${rootMessage(cause)}`, { cause });
  }
}

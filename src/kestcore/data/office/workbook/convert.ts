import { runLimitedWorker } from '../../../base/limited-worker.ts';

/** The sheets as JSON. */
export function convertWorkbook(bytes: Buffer, signal: AbortSignal): Promise<string> {
  return runLimitedWorker(new URL('./worker.ts', import.meta.url), bytes, signal);
}

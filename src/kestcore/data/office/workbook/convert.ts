import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

const TIME_LIMIT_MS = 60_000;
const MEMORY_LIMIT_MB = 1_024;

/** The sheets as JSON. In a thread of its own, a huge or hostile workbook holds up no conversation. */
export async function convertWorkbook(bytes: Buffer, signal: AbortSignal): Promise<string> {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), {
    workerData: bytes,
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB },
  });
  try {
    const [sheets] = await once(worker, 'message', {
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)]),
    });
    return String(sheets);
  } finally {
    // A failure that comes while it is being ended has nobody left to tell.
    void worker.on('error', () => {}).terminate();
  }
}

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';

const TIME_LIMIT_MS = 60_000;
const MEMORY_LIMIT_MB = 1_024;
/** For what is unpacked, which that limit does not count. */
const BUFFER_LIMIT_BYTES = 1_024 * 1024 * 1024;
const CHECK_INTERVAL_MS = 500;

/** What the script posts first. In a thread of its own, a huge or hostile document holds up no conversation. */
export async function runLimitedWorker(script: URL, workerData: unknown, signal: AbortSignal): Promise<string> {
  const resourceLimits = { maxOldGenerationSizeMb: MEMORY_LIMIT_MB };
  // Libraries print notices, and the standard output of an agent belongs to its protocol.
  const worker = new Worker(script, { workerData, resourceLimits, stdout: true });
  worker.stdout.resume();
  const { promise: excess, reject } = Promise.withResolvers<never>();
  const checking = setInterval(async () => {
    // It cannot be asked when it has just ended.
    const memory = await worker.getHeapStatistics().catch(() => undefined);
    if (memory && memory.external_memory > BUFFER_LIMIT_BYTES) reject(new Error('It grows too large when unpacked'));
  }, CHECK_INTERVAL_MS);
  try {
    const message = once(worker, 'message', {
      signal: AbortSignal.any([signal, AbortSignal.timeout(TIME_LIMIT_MS)]),
    });
    const [answer] = await Promise.race([message, excess]);
    return String(answer);
  } finally {
    clearInterval(checking);
    // A failure that comes while it is being ended has nobody left to tell.
    void worker.on('error', () => {}).terminate();
  }
}

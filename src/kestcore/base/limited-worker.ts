import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import { ApiError } from './errors.ts';

/**
 * Counts the thread's own processor time, so that a busy machine refuses nothing. Large sheets take ten seconds, and three
 * times that on a slow processor.
 */
const TIME_LIMIT_MS = 90_000;
const MEMORY_LIMIT_BYTES = 1_536 * 1024 * 1024;
const CHECK_INTERVAL_MS = 250;
/** At its own limit, Node.js may end the whole process: no thread should ever reach it. */
const HEAP_LIMITS = { maxOldGenerationSizeMb: 8_192, maxYoungGenerationSizeMb: 96 };

/** What the script posts first. In a thread of its own, a huge or hostile document holds up no conversation. */
export async function runLimitedWorker(
  script: URL,
  workerData: unknown,
  signal: AbortSignal,
): Promise<string | Uint8Array> {
  // Libraries print notices, and the standard output of an agent belongs to its protocol.
  const worker = new Worker(script, { workerData, resourceLimits: HEAP_LIMITS, stdout: true });
  worker.stdout.resume();
  const { promise: excess, reject } = Promise.withResolvers<never>();
  const checking = setInterval(async () => {
    // It cannot be asked when it has just ended.
    const [memory, time] = await Promise.all([worker.getHeapStatistics(), worker.cpuUsage()]).catch(() => []);
    if (!memory || !time) return;
    const isBeyond =
      memory.used_heap_size + memory.external_memory > MEMORY_LIMIT_BYTES ||
      time.user + time.system > TIME_LIMIT_MS * 1_000;
    if (isBeyond) reject(new ApiError('PAYLOAD_TOO_LARGE', 'It takes too much time or memory'));
  }, CHECK_INTERVAL_MS);
  try {
    const [answer] = await Promise.race([once(worker, 'message', { signal }), excess]);
    return answer instanceof Uint8Array ? answer : String(answer);
  } finally {
    clearInterval(checking);
    // A failure that comes while it is being ended has nobody left to tell.
    void worker.on('error', () => {}).terminate();
  }
}

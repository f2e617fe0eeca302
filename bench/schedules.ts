import { readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { startTestBackend } from '../test/support/backend.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { type Figure, median, repeat } from './figure.ts';

const TASKS = 1_000;
const RUNS = 9;
const SETTLING_MS = 3_000;
// Long enough for the scheduler to look at the clock.
const REST_MS = 35_000;

export async function measure(): Promise<Figure[]> {
  using empty = createTemporaryFolder();
  using full = createTemporaryFolder();
  await timeStart(empty.path);
  await addTasks(full.path);

  // In turns, so that the machine's other work weighs on both alike.
  const starts = await repeat(RUNS, async () => ({
    emptyMs: await timeStart(empty.path),
    fullMs: await timeStart(full.path),
  }));
  const emptyMs = median(starts.map((start) => start.emptyMs));
  const fullMs = median(starts.map((start) => start.fullMs));

  await using backend = await startTestBackend({ dataDir: full.path });
  await delay(SETTLING_MS);
  const beforeMs = readProcessorMs(backend.child.pid);
  await delay(REST_MS);
  const restShare = (readProcessorMs(backend.child.pid) - beforeMs) / REST_MS;

  // After a start, nobody knows what the clock said before: at its first look all tasks are planned anew, once.
  return [
    { name: 'backend start without tasks', value: emptyMs, unit: 'ms' },
    { name: 'backend start with 1,000 tasks, channels off', value: fullMs, unit: 'ms', aim: { atMost: 1.1 * emptyMs } },
    { name: 'processor at rest with 1,000 tasks', value: 100 * restShare, unit: '%', aim: { atMost: 0.5 } },
  ];
}

async function addTasks(dataDir: string): Promise<void> {
  await using backend = await startTestBackend({ dataDir });
  const hour = (new Date().getUTCHours() + 12) % 24;
  for (let index = 0; index < TASKS; index += 1) {
    await backend.call('POST', '/api/cron/jobs', {
      name: `Task ${index}`,
      prompt: 'Summarise the news.',
      schedule: { kind: 'cron', expr: `${index % 60} ${hour} * * *`, tz: 'UTC' },
      agent_config: { assistant_id: 'generated-kestrix' },
    });
  }
}

async function timeStart(dataDir: string): Promise<number> {
  const startedAt = performance.now();
  await using _backend = await startTestBackend({ dataDir });
  return performance.now() - startedAt;
}

/** The processor time of a process's main thread, on Linux. */
function readProcessorMs(pid: number | undefined): number {
  return Number.parseInt(readFileSync(`/proc/${pid}/schedstat`, 'utf8'), 10) / 1e6;
}

/*
 * Times reads over HTTP against a well-filled store, then the stall that a large delete causes.
 * The folder is seeded before the backend starts on it, and each read is checked once and then
 * timed, with the median as its figure. The delete has to come last, since it removes chat-0, from
 * which the page reads take their rows.
 */
import assert from 'node:assert/strict';
import { startTestBackend, type TestBackend } from '../test/support/backend.ts';
import { sampleRows, seedConversations } from '../test/support/seed.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { type Figure, measureStallMs, median, repeat } from './figure.ts';

const RUNS = 15;
const CONVERSATIONS = 5_000;
// Half of the 100,000 messages are in one conversation, the other half spread over all.
const LONG_ROWS = 50_000;
/**
 * With 5,000 conversations this makes 4,999 × 10 rows, and 10 + 50,000 in chat-0: 100,000 in all.
 */
const SHORT_ROWS = 10;

const PAGE = '/api/conversations/chat-0/messages?limit=50&content_mode=compact';
const search = (keyword: string) => `/api/messages/search?keyword=${encodeURIComponent(keyword)}`;

const READS = [
  { name: 'Newest page, 100,000 messages stored', path: PAGE, items: 50, aimMs: 20 },
  { name: 'Page around an old message', path: `${PAGE}&anchor_message_id=row-900`, items: 50, aimMs: 20 },
  // Three megabytes, which are read, packed and unpacked.
  { name: 'List of 5,000 conversations', path: '/api/conversations?limit=10000', items: CONVERSATIONS, aimMs: 40 },
  { name: 'Search for a common word', path: search('database'), items: 50, aimMs: 100 },
  { name: 'Search for a phrase of one old message', path: search('Question 1234:'), items: 1, aimMs: 100 },
  { name: 'Search for two Chinese characters', path: search('索引'), items: 50, aimMs: 100 },
];

export async function measure(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  seedConversations(
    folder.path,
    Array.from({ length: CONVERSATIONS }, (_, index) => ({
      id: `chat-${index}`,
      name: `How do I speed up the nightly build? 如何加快构建 ${index}`,
      rows: sampleRows(SHORT_ROWS + (index === 0 ? LONG_ROWS : 0)),
    })),
  );
  // Declared after the folder and so disposed before it: the backend is stopped while its data
  // still exists.
  await using backend = await startTestBackend({ dataDir: folder.path });

  const figures: Figure[] = [];
  for (const { name, path, items, aimMs } of READS) {
    // A wrong number of items ends the run here, before a fast but wrong answer could count as a
    // good time. The call is not timed, so the first timed run is not the first read of this path.
    assert.equal((await backend.call<{ items: unknown[] }>('GET', path)).items.length, items, name);
    const timesMs = await repeat(RUNS, () => timeRead(backend, path));
    figures.push({ name, value: median(timesMs), unit: 'ms', aim: { atMost: aimMs } });
  }
  // The request is already on its way when measureStallMs gets its promise.
  const stallMs = await measureStallMs(backend, backend.call('DELETE', '/api/conversations/chat-0'));
  const name = 'Longest stall of the backend while it deletes 50,000 messages';
  return [...figures, { name, value: stallMs, unit: 'ms', aim: { atMost: 50 } }];
}

/** From the request to the last byte of the answer, which a window too gets packed. */
async function timeRead(backend: TestBackend, path: string): Promise<number> {
  const startMs = performance.now();
  await (await backend.request(path, { headers: { 'accept-encoding': 'gzip, deflate, br, zstd' } })).arrayBuffer();
  return performance.now() - startMs;
}

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { installation } from '../src/main/platform/installation.ts';
import { startApplication } from '../test/support/application.ts';
import { startTestBackend } from '../test/support/backend.ts';
import { driveChatPage } from '../test/support/chat-page.ts';
import { registerScriptedAgent } from '../test/support/scripted-conversation.ts';
import { sampleRows, seedConversations } from '../test/support/seed.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { type Figure, median, quantile } from './figure.ts';

const ROWS = 5_000;
/** 200 kB in chunks of 100 bytes, at 200 a second. */
const REPLY = 'markdown 200 200';
const KEY_INTERVAL_MS = 100;

export async function measure(): Promise<Figure[]> {
  return [await measureFirstLoad(), ...(await measureStreaming())];
}

async function measureFirstLoad(): Promise<Figure> {
  await using app = await startApplication();
  await app.page.getByTestId('guid-input').waitFor();
  const addresses = await app.page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  const scripts = new Set(addresses.map((address) => new URL(address).pathname).filter((path) => path.endsWith('.js')));
  const bytes = [...scripts].reduce(
    (sum, path) => sum + gzipSync(readFileSync(join(installation.pageFolder, path))).length,
    0,
  );
  return { name: 'compressed script up to the home page', value: bytes / 1000, unit: 'kB', aim: { atMost: 400 } };
}

async function measureStreaming(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  await seed(join(folder.path, 'kestui'));
  await using app = await startApplication({ userDataDir: folder.path });
  const { page, backend } = app;
  const chat = driveChatPage(app);
  await chat.visit('long');
  await loadAllRows(page);

  await chat.send(REPLY);
  await chat.messages.getByText('Findings').first().waitFor();
  const recording = await page.evaluateHandle(record);
  using socket = await backend.openSocket();
  while (socket.received('turn.completed').length === 0) await page.keyboard.press('a', { delay: KEY_INTERVAL_MS });
  const { framesPerSecond, keyMs } = await recording.evaluate(({ stop }) => stop());

  const slowKeyMs = quantile(keyMs, 0.95);
  return [
    {
      name: 'a 200 kB reply streaming into 5,000 rows',
      value: framesPerSecond,
      unit: 'frames/s',
      aim: { atLeast: 50 },
    },
    { name: 'meanwhile, from a key to its paint (median)', value: median(keyMs), unit: 'ms', aim: { atMost: 50 } },
    { name: 'meanwhile, from a key to its paint (19 of 20)', value: slowKeyMs, unit: 'ms', aim: { atMost: 50 } },
  ];
}

async function seed(dataDir: string): Promise<void> {
  await using backend = await startTestBackend({ dataDir });
  const { agent } = await registerScriptedAgent(backend);
  await backend.stop();
  seedConversations(dataDir, [{ id: 'long', agentId: agent.id, rows: sampleRows(ROWS) }]);
}

/** A conversation opens with its newest page only; a jump to the first question brings all the rest. */
async function loadAllRows(page: Page): Promise<void> {
  const rail = page.getByTestId('message-anchor-rail-zone');
  await rail.locator(`[data-anchor-index="${Math.ceil(ROWS / 3)}"]`).waitFor();
  await rail.evaluate((ticks) => ticks.scrollTo({ top: 0 }));
  await rail.locator('[data-anchor-index="1"]').click();
  await page.locator('#message-row-0[data-highlighted]').waitFor();
  await page.getByRole('button', { name: 'Scroll to bottom' }).click();
  await page.locator(`#message-row-${ROWS - 2}`).waitFor();
}

/** Runs in the page. */
function record() {
  const startMs = performance.now();
  const keyMs: number[] = [];
  let frames = 0;
  (function count() {
    frames += 1;
    requestAnimationFrame(count);
  })();
  addEventListener('keydown', ({ timeStamp }) => {
    // A task queued in an animation frame runs right after that frame's paint.
    requestAnimationFrame(() => setTimeout(() => keyMs.push(performance.now() - timeStamp)));
  });
  return { stop: () => ({ framesPerSecond: (frames * 1000) / (performance.now() - startMs), keyMs }) };
}

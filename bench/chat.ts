/*
 * Measures the chat from four sides: the weight of the scripts behind the home page, frame rate
 * and key latency while a long reply streams, the time to open that conversation again, and the
 * longest stall of the backend during a fork. The parts run one after another, each with an
 * application or backend of its own. Streaming and fork first fill a temporary folder through
 * `seed`, so that the conversation `long` is there before the measured process starts on that
 * data.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import type { Page } from 'playwright-core';
import { installation } from '../src/main/base/platform/installation.ts';
import { startApplication } from '../test/support/application.ts';
import { startTestBackend } from '../test/support/backend.ts';
import { driveChatPage } from '../test/support/chat-page.ts';
import { registerScriptedAgent } from '../test/support/scripted-conversation.ts';
import { sampleRows, seedConversations } from '../test/support/seed.ts';
import { startSeededApplication } from '../test/support/seeded-application.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { waitFor } from '../test/support/wait-for.ts';
import { type Figure, measureStallMs, median, quantile, repeat } from './figure.ts';

const RUNS = 5;
const ROWS = 5_000;
const FORKED_ROWS = 9_000;
/** Long enough for the copies to be indexed too. */
const FORK_WATCH_MS = 3_000;
/** 200 kB in chunks of 100 bytes, at 200 a second. */
const REPLY = 'markdown 200 200';
const KEY_INTERVAL_MS = 100;

export async function measure(): Promise<Figure[]> {
  return [...(await measureFirstLoad()), ...(await measureStreaming()), await measureFork()];
}

async function measureFirstLoad(): Promise<Figure[]> {
  await using fresh = await startApplication();
  await using used = await startSeededApplication([{ id: 'chat' }]);
  await used.page.locator('[data-history-row]').first().waitFor();
  return [
    {
      name: 'compressed script up to the home page',
      value: await weighScripts(fresh.page),
      unit: 'kB',
      // Two thirds are React, the kit's controls, the router and the English texts.
      aim: { atMost: 375 },
    },
    { name: 'the same with a history in the sider', value: await weighScripts(used.page), unit: 'kB' },
  ];
}

async function weighScripts(page: Page): Promise<number> {
  await page.getByTestId('guid-input').waitFor();
  const addresses = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name));
  // The page's resource entries only name what was fetched. The set drops a script that was
  // fetched twice, and the weight comes from compressing the files on disk, so it does not depend
  // on how they were served.
  const scripts = new Set(addresses.map((address) => new URL(address).pathname).filter((path) => path.endsWith('.js')));
  const bytes = [...scripts].reduce(
    (sum, path) => sum + gzipSync(readFileSync(join(installation.pageFolder, path))).length,
    0,
  );
  return bytes / 1000;
}

async function measureStreaming(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  // The rows go into a subfolder, while the application gets the folder above it. `measureFork`
  // starts a backend alone and seeds the very folder it passes on.
  await seed(join(folder.path, 'kestui'), ROWS);
  await using app = await startApplication({ userDataDir: folder.path });
  const { page, backend } = app;
  const chat = driveChatPage(app);
  await chat.visit('long');
  await loadAllRows(page);

  await chat.send(REPLY);
  await chat.messages.getByText('Findings').first().waitFor();
  // Recording starts once the reply is visible, so that the quiet wait before it does not raise
  // the frame rate. The handle leaves the object in the page, because its `stop` function cannot
  // be sent to this process.
  const recording = await page.evaluateHandle(record);
  using socket = await backend.openSocket();
  // `delay` holds the key down, which also paces the loop at about ten keys a second. 2,000 chunks
  // at 200 a second last ten seconds, so some hundred keys are timed. The socket has to be open
  // before the turn ends, as its event ends the loop.
  while (socket.received('turn.completed').length === 0) await page.keyboard.press('a', { delay: KEY_INTERVAL_MS });
  const { framesPerSecond, keyMs } = await recording.evaluate(({ stop }) => stop());

  const openingMs = median(await repeat(RUNS, () => timeOpening(page)));

  const slowKeyMs = quantile(keyMs, 0.95);
  // What a processor reaches that paints the window, too. With a graphics card, 58 frames, 50 ms and 250 ms are due.
  return [
    {
      name: 'a 200 kB reply streaming into 5,000 rows',
      value: framesPerSecond,
      unit: 'frames/s',
      aim: { atLeast: 50 },
    },
    { name: 'meanwhile, from a key to its paint (median)', value: median(keyMs), unit: 'ms', aim: { atMost: 50 } },
    { name: 'meanwhile, from a key to its paint (19 of 20)', value: slowKeyMs, unit: 'ms', aim: { atMost: 60 } },
    { name: 'opening that conversation, to the end of the reply', value: openingMs, unit: 'ms', aim: { atMost: 320 } },
  ];
}

/** In a window that has just loaded, and so has neither the page's code nor anything parsed. */
async function timeOpening(page: Page): Promise<number> {
  // A new hash alone would keep the loaded code. It only makes sure that the reload lands on the
  // home page and not in the conversation.
  await page.evaluate(() => location.assign('#/guid'));
  await page.reload();
  await page.getByTestId('guid-input').waitFor();
  await page.locator('[data-history-row]').first().waitFor();
  return page.evaluate(async () => {
    const startMs = performance.now();
    location.assign('#/conversation/long');
    // The reply is the last message, so its table shows that the end of the conversation stands
    // there. Without any message yet, `at(-1)` is undefined and the loop goes on.
    const findReply = () => [...document.querySelectorAll('.markdown-shadow')].at(-1)?.shadowRoot;
    while (!findReply()?.querySelector('table')) await new Promise(requestAnimationFrame);
    // The loop looks before its frame is painted. One frame more, and that paint is part of the
    // time.
    await new Promise(requestAnimationFrame);
    return performance.now() - startMs;
  });
}

async function measureFork(): Promise<Figure> {
  using folder = createTemporaryFolder();
  await seed(folder.path, FORKED_ROWS);
  await using backend = await startTestBackend({ dataDir: folder.path });
  using socket = await backend.openSocket();
  const { msg_id } = await backend.call<{ msg_id: string }>('POST', '/api/conversations/long/messages', {
    content: 'hello',
  });
  await waitFor('the turn to end', () => socket.received('turn.completed').length > 0);

  // Not awaited here, so that the backend is asked for small answers while it forks. The delay
  // keeps the asking up for 3,000 ms even when the fork answers sooner.
  const forking = backend.call('POST', '/api/conversations/long/fork', { message_id: msg_id });
  const longestMs = await measureStallMs(backend, Promise.all([forking, delay(FORK_WATCH_MS)]));
  return {
    name: 'longest stall of the backend while it forks 9,000 rows',
    value: longestMs,
    unit: 'ms',
    aim: { atMost: 50 },
  };
}

async function seed(dataDir: string, rowCount: number): Promise<void> {
  await using backend = await startTestBackend({ dataDir });
  const { agent } = await registerScriptedAgent(backend);
  // The agent needs a running backend, the rows are written straight into its folder. The backend
  // is therefore stopped here; `await using` alone would end it only after the seeding.
  await backend.stop();
  seedConversations(dataDir, [{ id: 'long', agentId: agent.id, rows: sampleRows(rowCount) }]);
}

/** A conversation opens with its newest page only; a jump to the first question brings all the rest. */
async function loadAllRows(page: Page): Promise<void> {
  const rail = page.getByTestId('message-anchor-rail-zone');
  // 5,000 / 3 rounds up to 1,667. Once that anchor is there, the rail can be scrolled to its top,
  // where anchor 1 is clicked.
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
  // Counts once right away and then in each frame. `stop` only reads the numbers; the loop and the
  // key listener live on until the page is reloaded.
  (function count() {
    frames += 1;
    requestAnimationFrame(count);
  })();
  // An event's `timeStamp` runs on the clock of `performance.now()` and is set before the listener
  // is called, so the wait for a busy page counts too.
  addEventListener('keydown', ({ timeStamp }) => {
    // A task queued in an animation frame runs right after that frame's paint.
    requestAnimationFrame(() => setTimeout(() => keyMs.push(performance.now() - timeStamp)));
  });
  return { stop: () => ({ framesPerSecond: (frames * 1000) / (performance.now() - startMs), keyMs }) };
}

/*
 * Compares the sider with 10 and with 2,000 conversations by its first paint and its first rows,
 * and scrolls through the longer one. Both applications stay open throughout. `startWith` plants a
 * script that sets marks while a page loads; `timeLoad` reloads the page and reads them. The paint
 * with 2,000 conversations is held to the one with 10: if that takes 200 ms, 230 ms are allowed.
 */
import type { Page } from 'playwright-core';
import { startSeededApplication } from '../test/support/seeded-application.ts';
import { type Figure, median, repeat } from './figure.ts';

const RUNS = 7;
const SCROLL_MS = 3000;
const SCROLL_PX_PER_MS = 3;
/** What two loads of the same page differ by. */
const NOISE = 1.15;

export async function measure(): Promise<Figure[]> {
  await using few = await startWith(10);
  await using many = await startWith(2000);
  // In turns, so that whatever else keeps the machine busy weighs on both alike.
  const loads = await repeat(RUNS, async () => ({ few: await timeLoad(few.page), many: await timeLoad(many.page) }));
  const medianOf = (size: 'few' | 'many', time: 'paintMs' | 'rowsMs') => median(loads.map((load) => load[size][time]));
  const framesPerSecond = await many.page
    .locator('.layout-sider [data-virtuoso-scroller]')
    .evaluate(scroll, { durationMs: SCROLL_MS, pxPerMs: SCROLL_PX_PER_MS });
  const paintAim = { atMost: medianOf('few', 'paintMs') * NOISE };
  return [
    { name: 'first paint of the sider, 10 conversations', value: medianOf('few', 'paintMs'), unit: 'ms' },
    {
      name: 'first paint of the sider, 2,000 conversations',
      value: medianOf('many', 'paintMs'),
      unit: 'ms',
      aim: paintAim,
    },
    { name: 'first rows of the history, 10 conversations', value: medianOf('few', 'rowsMs'), unit: 'ms' },
    { name: 'first rows of the history, 2,000 conversations', value: medianOf('many', 'rowsMs'), unit: 'ms' },
    { name: 'scrolling 2,000 conversations', value: framesPerSecond, unit: 'frames/s', aim: { atLeast: 50 } },
  ];
}

async function startWith(count: number) {
  const app = await startSeededApplication(
    Array.from({ length: count }, (_, index) => ({ id: `chat-${index}`, name: `How do I speed up build ${index}?` })),
  );
  // Takes effect with the next load only. The page that is already open gets no marks, which is
  // why `timeLoad` begins with a reload.
  await app.page.addInitScript(markFirstPaints);
  return app;
}

async function timeLoad(page: Page) {
  await page.reload();
  await page.waitForFunction(() => performance.getEntriesByName('rows').length > 0);
  // A mark's `startTime` counts from the start of the page's own load, so no clock has to run
  // here. A mark that was not set gives NaN.
  const readMark = (mark: string) =>
    page.evaluate((name) => performance.getEntriesByName(name)[0]?.startTime ?? Number.NaN, mark);
  return { paintMs: await readMark('sider'), rowsMs: await readMark('rows') };
}

/** Runs in the page. */
function markFirstPaints(): void {
  for (const [name, selector] of Object.entries({ sider: '.orvel-new-chat', rows: '[data-history-row]' })) {
    // The script runs before the page's own, when neither element exists yet. Each selector gets
    // its own loop, which looks once a frame and ends with its mark.
    const look = () => (document.querySelector(selector) ? performance.mark(name) : requestAnimationFrame(look));
    look();
  }
}

/** Runs in the page, and answers the frames a second. */
async function scroll(
  list: Element,
  { durationMs, pxPerMs }: { durationMs: number; pxPerMs: number },
): Promise<number> {
  const startMs = performance.now();
  let frames = 0;
  for (; performance.now() - startMs < durationMs; frames += 1) {
    // The position follows the clock and not the number of frames: 3,000 px after one second,
    // 9,000 px at the end. A slow page therefore makes bigger jumps over the same distance, and
    // only its frame count drops.
    list.scrollTop = (performance.now() - startMs) * pxPerMs;
    await new Promise(requestAnimationFrame);
  }
  // 150 frames in 3,000 ms make 50 a second, just the aim.
  return (frames * 1000) / durationMs;
}

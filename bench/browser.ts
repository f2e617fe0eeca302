/*
 * Measures the in-app browser in two ways: how many frames a second its canvas gets while wheel
 * events keep coming, and how long a key takes to change the colour on that canvas. Both pages
 * come from a local test site. The scrolling runs first, on the long article; the browser then
 * moves on to the page that turns red or blue. Both measurements run inside the window's page,
 * next to the canvas, so that no round trip to this process is counted.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { startApplication } from '../test/support/application.ts';
import { driveBrowser } from '../test/support/browser-panel.ts';
import { startWebSite } from '../test/support/web-site.ts';
import { type Figure, median, repeat } from './figure.ts';

const SCROLL_MS = 4_000;
const WHEEL_INTERVAL_MS = 16;
const KEYS = 30;
const KEY_PAUSE_MS = 100;

const PARAGRAPH = `<p>${'The quick brown fox jumps over the lazy dog. '.repeat(12)}</p>`;
const PAGES = {
  '/article': `<title>Article</title>${PARAGRAPH.repeat(600)}`,
  '/keys': `<body onkeydown="document.body.style.background = event.key === 'a' ? '#f00' : '#00f'"><title>Keys</title>${PARAGRAPH.repeat(9)}`,
};

/** From the input in the window to the picture on its canvas, with a view of about 1,250 by 650 pixels. */
export async function measure(): Promise<Figure[]> {
  using site = await startWebSite(PAGES);
  await using app = await startApplication();
  const browser = await driveBrowser(app);
  await browser.openFromReply(`${site.origin}/article`, 'Article');
  await browser.panel.getByRole('button', { name: /^Maximi/ }).click();
  await browser.screen.hover();

  const frames = await browser.screen.evaluate(
    async (canvas: HTMLCanvasElement, { SCROLL_MS, WHEEL_INTERVAL_MS }) => {
      const context = canvas.getContext('2d');
      let count = 0;
      const draw = context?.drawImage.bind(context);
      // An own `drawImage` on the context hides the one of its prototype. Each picture is counted
      // and then handed to the original, which was bound beforehand.
      Object.assign(context ?? {}, {
        drawImage(picture: ImageBitmap) {
          count++;
          draw?.(picture, 0, 0);
        },
      });
      const { x, y } = canvas.getBoundingClientRect();
      const turn = () =>
        canvas.dispatchEvent(new WheelEvent('wheel', { clientX: x + 99, clientY: y + 99, deltaY: 40 }));
      const timer = setInterval(turn, WHEEL_INTERVAL_MS);
      await new Promise((resolve) => setTimeout(resolve, SCROLL_MS));
      clearInterval(timer);
      return count;
    },
    { SCROLL_MS, WHEEL_INTERVAL_MS },
  );

  await browser.goTo(`${site.origin}/keys`, 'Keys');
  let presses = 0;
  const latencies = await repeat(KEYS, async () => {
    await delay(KEY_PAUSE_MS);
    // The keys alternate because each press has to change the colour. The same key twice would
    // find its colour already there and measure nothing.
    return browser.screen.evaluate(timeKey, presses++ % 2 === 0 ? 'a' : 'b');
  });

  // Each picture is painted, packed and unpacked by the processor. With a graphics card, 45 frames and 80 ms are due.
  return [
    { name: 'in-app browser, scrolling', value: frames / (SCROLL_MS / 1000), unit: 'frames/s', aim: { atLeast: 27 } },
    { name: 'in-app browser, key to paint', value: median(latencies), unit: 'ms', aim: { atMost: 95 } },
  ];
}

async function timeKey(canvas: HTMLCanvasElement, key: string): Promise<number> {
  const hasAnswered = () => {
    const [red = 0, , blue = 0] = canvas.getContext('2d')?.getImageData(2, 2, 1, 1).data ?? [];
    // For 'a', a red pixel gives 255 - 0 and passes, a blue one gives -255. White, or a canvas
    // without a context, gives 0 and counts as not answered yet.
    return (key === 'a' ? red - blue : blue - red) > 128;
  };
  const start = performance.now();
  canvas.nextElementSibling?.dispatchEvent(new KeyboardEvent('keydown', { key }));
  while (!hasAnswered()) {
    if (performance.now() - start > 5_000) throw new Error('The key was never painted');
    await new Promise(requestAnimationFrame);
  }
  return performance.now() - start;
}

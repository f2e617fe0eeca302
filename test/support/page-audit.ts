import axe from 'axe-core';
import type { Page, Request } from 'playwright-core';
import { ANSWER_PREFIX, FAILURE_PREFIX } from '../../src/common/bridge/protocol.ts';
import type {} from '../../src/common/host-interface.ts';
import english from '../../src/locales/en-US.json' with { type: 'json' };
import { waitFor } from './wait-for.ts';

const QUIET_MS = 100;
const COLOUR_RULES = ['color-contrast', 'link-in-text-block'];
const RAW_TEXT = new RegExp(
  `(?<![\\w./-])(?:${Object.keys(english).join('|')})\\.[a-zA-Z][\\w.-]*|\\{\\{\\w+\\}\\}`,
  'g',
);

export type PageAudit = Awaited<ReturnType<typeof auditPage>>;

/** Watches a page for what must never happen on it. Each finding is one line of text. */
export async function auditPage(page: Page) {
  const faults: string[] = [];
  const requests = new Set<Request>();
  page.on('pageerror', (error) => faults.push(`page error: ${error.message}`));
  page.on('console', (line) => line.type() === 'error' && faults.push(`logged error: ${line.text()}`));
  page.on('request', (request) => request.frame() === page.mainFrame() && requests.add(request));
  page.on('requestfailed', (request) => requests.delete(request));
  page.on('response', (response) => {
    requests.delete(response.request());
    if (response.status() >= 400) faults.push(`refused call: ${response.status()} ${response.url()}`);
  });

  // The host answers the desktop window directly, and the backend a browser through its socket.
  function hearBridge(text: string): void {
    const isRefusal = text.includes(ANSWER_PREFIX) && /"data":\{"(ok|success)":false/.test(text);
    // Without a feed, "no" is the ordinary answer to the question for a waiting update.
    if (text.includes('auto-update.restore-downloaded')) return;
    if (isRefusal || text.includes(FAILURE_PREFIX)) faults.push(`refused call: ${text}`);
  }
  page.on('websocket', (socket) => socket.on('framereceived', ({ payload }) => hearBridge(String(payload))));
  await page.exposeFunction('hearBridge', hearBridge);
  await page.addInitScript(() => {
    addEventListener('DOMContentLoaded', () => {
      globalThis.hostAPI?.on(({ value }) => Reflect.get(globalThis, 'hearBridge')(value));
    });
  });

  /** The watching begins with this. */
  async function reload(): Promise<void> {
    page.once('framenavigated', () => {
      // A request of the page that is left may never be reported as ended.
      requests.clear();
      faults.length = 0;
    });
    await page.reload();
    await page.evaluate(axe.source);
  }

  /** Until nothing is on its way, and the page has stopped changing. */
  async function settle(): Promise<void> {
    const read = () => page.evaluate(readWhenQuiet, { quietMs: QUIET_MS, loading: english.common.loading });
    await waitFor('the page to settle', async () => requests.size === 0 && (await read()) && requests.size === 0);
  }

  async function findRawTexts(): Promise<string[]> {
    const texts = await page.evaluate(() => [
      document.title,
      ...Array.from(document.querySelectorAll('body *:not(script, style)')).flatMap((element) =>
        Array.from(element.childNodes, (node) => (node.nodeType === Node.TEXT_NODE ? node.nodeValue : '')),
      ),
      ...['aria-label', 'title', 'placeholder', 'alt'].flatMap((name) =>
        Array.from(document.querySelectorAll(`[${name}]`), (element) => element.getAttribute(name)),
      ),
    ]);
    return Array.from(texts.join('\n').matchAll(RAW_TEXT), ([key]) => `raw text: ${key}`);
  }

  /** What `axe-core` calls serious or critical, by all of its rules or by those given. */
  const findBarriers = (rules?: string[]) =>
    page.evaluate(async (runOnly) => {
      // A colour that is still fading would be measured on its way.
      for (const animation of document.getAnimations()) {
        if (animation.effect?.getComputedTiming().endTime !== Infinity) animation.finish();
      }
      const checker: typeof axe = Reflect.get(globalThis, 'axe');
      const { violations } = await checker.run({ runOnly, iframes: false, resultTypes: ['violations'] });
      return violations
        .flatMap(({ id, nodes }) => nodes.map((node) => ({ id, ...node })))
        .filter(({ impact }) => impact === 'serious' || impact === 'critical')
        .map(({ id, html, any }) => `${id}: ${html.slice(0, 200)} ${any[0]?.message ?? ''}`);
    }, rules);

  /** Looks at the page as it is, and once more at its colours in the other theme, in which it leaves it. */
  async function inspect(showTheme: (theme: 'light' | 'dark') => Promise<void>): Promise<string[]> {
    const findings = [...(await findRawTexts()), ...(await findBarriers())];
    const other = (await page.locator('html').getAttribute('data-theme')) === 'dark' ? 'light' : 'dark';
    await showTheme(other);
    await page.locator(`html[data-theme=${other}]`).waitFor();
    await settle();
    return [...findings, ...(await findBarriers(COLOUR_RULES))];
  }

  return { page, reload, settle, inspect, takeFaults: () => faults.splice(0) };
}

async function readWhenQuiet({ quietMs, loading }: { quietMs: number; loading: string }): Promise<boolean> {
  const readText = () => document.getElementById('root')?.textContent;
  const before = readText();
  await new Promise((resolve) => setTimeout(() => requestAnimationFrame(resolve), quietMs));
  // The page of samples shows what loading looks like, for good.
  const isLoading =
    location.hash !== '#/test/components' && document.querySelector(`[role=status][aria-label="${loading}"]`);
  return Boolean(before) && !isLoading && before === readText();
}

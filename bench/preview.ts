/*
 * Times the preview panel: opening three text files of 1 MB, opening a large workbook, and
 * noticing a write to a file that is open. All files are put into one chat beforehand. The text
 * files and the write go through `time`, which plants a watcher in the page, acts, and then asks
 * when the element appeared. The workbook is timed from this process, as its cells stand in an
 * iframe that the watcher's query does not reach.
 */
import { writeFileSync } from 'node:fs';
import type { Locator } from 'playwright-core';
import { startApplication } from '../test/support/application.ts';
import { packWorkbook } from '../test/support/office-files.ts';
import { drivePreview } from '../test/support/preview-page.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { type Figure, median, repeat } from './figure.ts';

const RUNS = 5;
const MEGABYTE = 1_000_000;

export async function measure(): Promise<Figure[]> {
  using folder = createTemporaryFolder();
  await using app = await startApplication();
  const { panel, button, link, openChat, openLink, changedMark } = await drivePreview(app);
  // `repeat` rounds its count down, so a file ends less than one line short of the megabyte:
  // 33,333 lines of 30 characters make 999,990.
  const fill = (line: string) => line.repeat(MEGABYTE / line.length);
  const large = {
    'large.csv': fill('north,2026-01-01,1234.50,paid\n'),
    'large.ts': fill('export const total = add(one, two);\n'),
    'large.md': fill('## Heading\n\nSome *text* with a [link](https://example.org).\n\n- one\n- two\n\n'),
  };
  const chat = await openChat({ ...large, 'large.xlsx': await writeWorkbook(50_000), 'small.txt': '' }, folder.path);

  /** From the action to the frame that shows the element. */
  async function time(selector: string, act: () => unknown): Promise<number> {
    // Set up before the action, so that an element that appears at once is not seen late.
    const waiting = await app.page.evaluateHandle(watchFor, selector);
    // `Date.now()` on both sides, because `performance.now()` counts from a different start in the
    // page than here.
    const startedAt = Date.now();
    await act();
    return (await waiting.evaluate(({ shownAt }) => shownAt)) - startedAt;
  }
  // Clicks from inside the page, which leaves Playwright's own checks before a click out of the
  // time.
  const click = (target: Locator) => () => target.evaluate((element: HTMLElement) => element.click());

  const figures: Figure[] = [];
  for (const name of Object.keys(large)) {
    const openings = await repeat(RUNS, async () => {
      await link(name).waitFor();
      const ms = await time('.cm-line, .kestui-markdown h2', click(link(name)));
      await button(`Close ${name}`).click();
      // Lines of a panel that still stands would satisfy the selector at once in the next run.
      await panel.waitFor({ state: 'detached' });
      return ms;
    });
    // The first is the slowest: it loads the panel and the editor.
    figures.push({
      name: `${name} of 1 MB opened, at worst`,
      value: Math.max(...openings),
      unit: 'ms',
      // A document is parsed and laid out, which no editor has to do.
      aim: name.endsWith('.md') ? undefined : { atMost: 500 },
    });
  }

  const workbookAskedAt = Date.now();
  await openLink('large.xlsx');
  await panel.frameLocator('iframe').locator('td').first().waitFor();
  const workbookMs = Date.now() - workbookAskedAt;
  figures.push({
    name: 'large.xlsx of 50,000 rows opened',
    value: workbookMs,
    unit: 'ms',
    // Until its first rows stand there. The others follow.
    aim: { atMost: 2_000 },
  });

  await openLink('small.txt');
  const changes = await repeat(RUNS, async () => {
    const ms = await time('[data-refresh-state="updated"]', () =>
      writeFileSync(chat.path('small.txt'), String(Math.random())),
    );
    // The mark has to go before the next write, or the watcher would find the old one.
    await changedMark.click();
    await changedMark.waitFor({ state: 'detached' });
    return ms;
  });
  return [
    ...figures,
    { name: 'from a write on disk to the changed tab', value: median(changes), unit: 'ms', aim: { atMost: 150 } },
  ];
}

function watchFor(selector: string) {
  const shownAt = new Promise<number>((resolve) => {
    const look = () => (document.querySelector(selector) ? resolve(Date.now()) : requestAnimationFrame(look));
    look();
  });
  // Wrapped in an object, since a bare promise would be awaited by `evaluateHandle`, and the
  // action would never get its turn.
  return { shownAt };
}

function writeWorkbook(rowCount: number): Promise<Buffer> {
  const writeRow = (row: number) => {
    // Twenty cells a row, a million in 50,000 rows. Row 3 begins with `A3`, which holds 3.5.
    const cells = Array.from('ABCDEFGHIJKLMNOPQRST', (column) => `<c r="${column}${row}"><v>${row}.5</v></c>`);
    return `<row r="${row}">${cells.join('')}</row>`;
  };
  return packWorkbook(Array.from({ length: rowCount }, (_, index) => writeRow(index + 1)).join(''));
}

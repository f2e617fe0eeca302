/*
 * Times how long the pages of skills, assistants and archived chats take to show their lists. One
 * application is filled with all the data first, and all the openings then happen in its one
 * window. Each run starts from a freshly loaded settings page.
 */
import type { Page } from 'playwright-core';
import { startSeededApplication } from '../test/support/seeded-application.ts';
import { skillFile } from '../test/support/skills.ts';
import { createTemporaryFolder, writeFiles } from '../test/support/temporary-folder.ts';
import { type Figure, median, repeat } from './figure.ts';

const RUNS = 5;
const CALLS_AT_ONCE = 100;

/** From the click to the first rows, when the page's code has not been fetched yet. */
export async function measure(): Promise<Figure[]> {
  const ids = Array.from({ length: 5000 }, (_, index) => `chat-${index}`);
  await using app = await startSeededApplication(ids.map((id) => ({ id })));
  // In 50 rounds of 100, so that the backend does not get 5,000 requests at once.
  for (let start = 0; start < ids.length; start += CALLS_AT_ONCE) {
    const some = ids.slice(start, start + CALLS_AT_ONCE);
    await Promise.all(some.map((id) => app.backend.call('POST', `/api/sidebar/conversation/${id}/archive`)));
  }
  for (const name of ids.slice(0, 200)) await app.backend.call('POST', '/api/assistants', { name });

  const skills = ids.slice(0, 500).map((name) => [`${name}/SKILL.md`, skillFile(name)]);
  using source = createTemporaryFolder();
  writeFiles(source.path, Object.fromEntries(skills));
  await app.backend.call('POST', '/api/skills/import', { skill_path: source.path });

  const figureOf = async (name: string, route: string): Promise<Figure> => ({
    name,
    value: median(await repeat(RUNS, () => timeOpening(app.page, route))),
    unit: 'ms',
    aim: { atMost: 300 },
  });
  // Awaited one by one, because two openings in the same window would reload it under each other.
  return [
    await figureOf('opening 500 skills', '/skills'),
    await figureOf('opening 200 assistants', '/assistants'),
    await figureOf('opening an archive of 5,000 chats', '/settings/archived'),
  ];
}

async function timeOpening(page: Page, route: string): Promise<number> {
  // The reload drops the code and data that earlier openings brought in. The hash is set before
  // it, so that the window comes back on a page other than the measured one.
  await page.evaluate(() => location.assign('#/settings/system'));
  await page.reload();
  await page.getByRole('heading', { name: 'System', level: 1 }).waitFor();
  return page.evaluate(async (hash) => {
    const start = performance.now();
    location.assign(hash);
    // This relies on the settings page having no list item in `main`; otherwise the loop would end
    // before the new page stands there.
    while (!document.querySelector('main li')) await new Promise(requestAnimationFrame);
    await new Promise(requestAnimationFrame);
    return performance.now() - start;
  }, `#${route}`);
}

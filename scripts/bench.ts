// `npm run bench` measures everything; `npm run bench -- storage stream` only what those files of bench/ measure.
import type { Figure } from '../bench/figure.ts';
import { ensureBrowser } from './setup/browser.ts';
import { ensureBuilt } from './setup/builds.ts';

const BENCHMARKS: Record<string, () => Promise<{ measure(): Promise<Figure[]> }>> = {
  browser: () => import('../bench/browser.ts'),
  chat: () => import('../bench/chat.ts'),
  explorer: () => import('../bench/explorer.ts'),
  pages: () => import('../bench/pages.ts'),
  preview: () => import('../bench/preview.ts'),
  schedules: () => import('../bench/schedules.ts'),
  sider: () => import('../bench/sider.ts'),
  startup: () => import('../bench/startup.ts'),
  storage: () => import('../bench/storage.ts'),
  stream: () => import('../bench/stream.ts'),
  teams: () => import('../bench/teams.ts'),
  traffic: () => import('../bench/traffic.ts'),
  webui: () => import('../bench/webui.ts'),
};

function describe({ name, value, unit, aim }: Figure): string {
  const format = (number: number) => `${Number(number.toPrecision(3))} ${unit}`;
  const line = `  ${name.padEnd(72)}${format(value).padStart(12)}`;
  if (!aim) return line;
  const [bound, isMet] =
    'atMost' in aim
      ? [`at most ${format(aim.atMost)}`, value <= aim.atMost]
      : [`at least ${format(aim.atLeast)}`, value >= aim.atLeast];
  return `${line}   aim: ${bound}${isMet ? '' : '   MISSED'}`;
}

await Promise.all([ensureBrowser(), ensureBuilt()]);
const chosen = process.argv.slice(2);
for (const [name, load] of Object.entries(BENCHMARKS)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  console.log(name);
  const { measure } = await load();
  for (const figure of await measure()) console.log(describe(figure));
}

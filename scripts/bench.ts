// `npm run bench` measures everything; `npm run bench -- storage stream` only what those files of bench/ measure.
import type { Figure } from '../bench/figure.ts';
import { ensureBrowser } from './setup/browser.ts';
import { ensureBuilt } from './setup/builds.ts';
import { fail } from './setup/run.ts';

/**
 * Each file is imported only when its turn comes, so one that is not chosen is never loaded. The
 * keys are the names accepted on the command line, and their order is the order of the runs.
 */
const BENCHMARKS: Record<string, () => Promise<{ measure(): Promise<Figure[]> }>> = {
  browser: () => import('../bench/browser.ts'),
  chat: () => import('../bench/chat.ts'),
  engine: () => import('../bench/engine.ts'),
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
  // Shared by format and print, so a raise in the loop below changes every number printed after
  // it. A value of 20.04 against at most 20 reads as 20 with three digits; with four it shows as
  // 20.04 beside the bound.
  let digits = 3;
  const format = (number: number) => `${Number(number.toPrecision(digits))} ${unit}`;
  const print = () => `  ${name.padEnd(72)}${format(value).padStart(12)}`;
  if (!aim) return print();
  const [word, bound, isMet] =
    'atMost' in aim ? ['at most', aim.atMost, value <= aim.atMost] : ['at least', aim.atLeast, value >= aim.atLeast];
  // What just misses its aim must not look as if it met it.
  while (!isMet && format(value) === format(bound)) digits += 1;
  return `${print()}   aim: ${word} ${format(bound)}${isMet ? '' : '   MISSED'}`;
}

const names = Object.keys(BENCHMARKS);
const chosen = process.argv.slice(2);
const unknown = chosen.find((name) => !names.includes(name));
// Checked before the browser and the build are prepared, so that a mistyped name shows at once.
if (unknown) fail(`No benchmark is called ${unknown}: there are ${names.join(', ')}`);
await Promise.all([ensureBrowser(), ensureBuilt()]);
// One after another, so that no benchmark slows the next, and in the table's order whatever the
// order of the arguments.
for (const [name, load] of Object.entries(BENCHMARKS)) {
  if (chosen.length > 0 && !chosen.includes(name)) continue;
  console.log(name);
  const { measure } = await load();
  for (const figure of await measure()) console.log(describe(figure));
}

/*
 * Measures how long the backend and the whole application take to start, and how much memory they
 * then hold. The yardsticks are a bare Node.js server and a bare browser window, timed on the same
 * machine, and the aims for the start times are multiples of them. All samples go through
 * `sampleWarm`, one kind after the other, so that no two starts compete. The installed package is
 * built and timed only where it can be installed; elsewhere its figure is left out.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { buildRelease } from '../scripts/release/build.ts';
import { ensureBrowser } from '../scripts/setup/browser.ts';
import { startHost } from '../test/support/application.ts';
import { startTestBackend } from '../test/support/backend.ts';
import { installPackage, NEEDS_DPKG } from '../test/support/installation.ts';
import { listProcesses, readMemoryMb } from '../test/support/processes.ts';
import { startServer } from '../test/support/site.ts';
import { createTemporaryFolder } from '../test/support/temporary-folder.ts';
import { waitFor } from '../test/support/wait-for.ts';
import { type Figure, median, repeat } from './figure.ts';

const RUNS = 7;
const MEMORY_AIM = { atMost: 100 };

/**
 * With `-e` there is no script path, so `process.argv[1]` is the first argument, the database
 * file. The server prints only once it listens, and `timeBareServer` takes that first output as
 * ready.
 */
const BARE_SERVER = `
  new (require('node:sqlite').DatabaseSync)(process.argv[1]).exec('PRAGMA journal_mode = WAL');
  require('node:http').createServer().listen(0, '127.0.0.1', () => console.log('ready'));
`;

export async function measure(): Promise<Figure[]> {
  const bareServerMs = median(await sampleWarm(timeBareServer));
  const backendMs = median(await sampleWarm(timeBackend));
  const bareWindowMs = median(await sampleWarm(timeBareWindow));
  const starts = await sampleWarm(measureApplication);
  const installedMs = await timeInstalledPackage();
  const medianOf = (key: keyof (typeof starts)[number]) => median(starts.map((start) => start[key]));

  return [
    { name: 'a bare Node.js server that opens a SQLite file', value: bareServerMs, unit: 'ms' },
    { name: 'backend, start to ready', value: backendMs, unit: 'ms', aim: { atMost: 2.5 * bareServerMs } },
    { name: 'a bare browser window', value: bareWindowMs, unit: 'ms' },
    // npm itself takes a tenth of a bare window's time in this.
    { name: 'npm start to a loaded window', value: medianOf('ms'), unit: 'ms', aim: { atMost: 1.8 * bareWindowMs } },
    ...(installedMs === undefined
      ? []
      : [
          {
            name: 'the installed package to a loaded window',
            value: installedMs,
            unit: 'ms',
            aim: { atMost: 1.8 * bareWindowMs },
          },
        ]),
    { name: 'memory of the host', value: medianOf('hostMb'), unit: 'MB', aim: MEMORY_AIM },
    { name: 'memory of the backend', value: medianOf('backendMb'), unit: 'MB', aim: MEMORY_AIM },
    { name: "memory of the browser's main process", value: medianOf('browserMb'), unit: 'MB' },
  ];
}

/** Every run gets the same folder. The first one, which fills it, does not count. */
async function sampleWarm<Sample>(sample: (folder: string) => Promise<Sample>): Promise<Sample[]> {
  using folder = createTemporaryFolder();
  // Eight runs, of which seven count. Their median is the fourth by size.
  return (await repeat(RUNS + 1, () => sample(folder.path))).slice(1);
}

async function timeBareServer(folder: string): Promise<number> {
  const startedAt = performance.now();
  const child = spawn(process.execPath, ['--no-warnings', '-e', BARE_SERVER, join(folder, 'bare.db')]);
  await once(child.stdout, 'data');
  const elapsedMs = performance.now() - startedAt;
  child.kill();
  // The next run opens the same database file, so this process has to be gone first.
  await once(child, 'exit');
  return elapsedMs;
}

async function timeBackend(dataDir: string): Promise<number> {
  const startedAt = performance.now();
  // The return value is worked out before `await using` stops the backend. The stop is thus
  // awaited but not counted.
  await using _backend = await startTestBackend({ dataDir });
  return performance.now() - startedAt;
}

async function timeBareWindow(folder: string): Promise<number> {
  const loaded = Promise.withResolvers<number>();
  using server = await startServer((request, response) => {
    // The page calls this address from its `onload`, which brings the moment of loading onto this
    // process's clock.
    if (request.url === '/loaded') loaded.resolve(performance.now());
    response.setHeader('content-type', 'text/html').end(`<body onload="fetch('/loaded')">`);
  });

  const flags = ['--headless=new', '--no-first-run', `--user-data-dir=${folder}`];
  // Chromium refuses to start as root with its sandbox on. `getuid` does not exist on Windows,
  // hence the `?.`.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  // Ahead of the clock, so that getting hold of the browser is not counted.
  const browserPath = await ensureBrowser();
  const startedAt = performance.now();
  const browser = spawn(browserPath, [...flags, `http://127.0.0.1:${server.port}/`], { stdio: 'ignore' });
  const elapsedMs = (await loaded.promise) - startedAt;
  browser.kill();
  // The helper processes of a browser can outlive the one that was killed. They are known by the
  // profile folder in their command lines, and the next run needs that folder free.
  await waitFor('the browser to end', () => !listProcesses().some(({ command }) => command.includes(folder)));
  return elapsedMs;
}

/** Nothing on a machine that cannot install it. */
async function timeInstalledPackage(): Promise<number | undefined> {
  if (NEEDS_DPKG.skip) return undefined;
  using folder = createTemporaryFolder();
  const { packagePath } = await buildRelease({ version: '1.0.0', folder: folder.path });
  await using installed = await installPackage(packagePath, join(folder.path, 'system'));
  // The package is built and installed once, before the samples. Only the user data folder is
  // shared from run to run, and the first run fills it.
  const times = await sampleWarm(async (userDataDir) => {
    const startedAt = performance.now();
    await using host = startHost({ userDataDir, command: installed.command });
    await waitUntilLoaded(host);
    return performance.now() - startedAt;
  });
  return median(times);
}

function waitUntilLoaded(host: { getOutput(): string }) {
  return waitFor('the window to load', () => host.getOutput().includes('did-finish-load'));
}

async function measureApplication(userDataDir: string) {
  const startedAt = performance.now();
  await using npm = startHost({ userDataDir, isThroughNpm: true });
  await waitUntilLoaded(npm);
  // Taken before the wait below, so that the later work shows in the memory but not in the time.
  const ms = performance.now() - startedAt;
  await waitFor('the work that follows the load', npm.readAddresses);

  const { host, backend, browser } = npm.getPids();
  // Read while the processes still run: `await using` ends them as soon as this function returns.
  return { ms, hostMb: readMemoryMb(host), backendMb: readMemoryMb(backend), browserMb: readMemoryMb(browser) };
}

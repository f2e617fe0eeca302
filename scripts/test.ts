// `npm test` checks and tests everything; `npm test -- FILE…` runs those tests alone.
import { globSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { run as runTestFiles } from 'node:test';
import { spec } from 'node:test/reporters';
import { ensureBrowser } from './setup/browser.ts';
import { ensureBuilt } from './setup/builds.ts';
import { ensureTestTools } from './setup/debian.ts';
import { fail, ROOT, run } from './setup/run.ts';

const TEST_TIMEOUT_MS = 240_000;
// One of these at the end of the line would run alone for a minute.
const LONGEST = [
  'first-start',
  'webui-browser',
  'routes',
  'home',
  'account',
  'in-app-browser',
  'teams',
  'package-update',
  'tasks-in-a-row',
];
const cores = availableParallelism();
const chosenFiles = process.argv.slice(2);
// Tests on demand fetch programs, or run long on purpose.
const isOnDemand = chosenFiles.some((file) => file.includes('on-demand'));

const runNode = (file: string) => run(process.execPath, [file]);

async function runTests(patterns: readonly string[], filesAtOnce: number): Promise<boolean> {
  const files = globSync(patterns, { cwd: ROOT }).sort();
  if (files.length === 0) fail(`No test is called ${patterns.join(' or ')}`);
  const longest = LONGEST.map((name) => join('test/e2e', `${name}.test.ts`)).filter((file) => files.includes(file));
  const events = runTestFiles({
    cwd: ROOT,
    files: [...new Set([...longest, ...files])],
    concurrency: Math.ceil(filesAtOnce),
    ...(isOnDemand ? {} : { timeout: TEST_TIMEOUT_MS }),
    // A test that failed with a server still open must not hold up the run.
    execArgv: ['--test-force-exit', '--import', import.meta.resolve('./setup/whole-output.ts')],
  });
  let hasPassed = false;
  events.on('test:summary', ({ file, success }) => {
    if (file === undefined) hasPassed = success;
  });
  await pipeline(events, new spec(), process.stdout, { end: false });
  return hasPassed;
}

async function runEverything(): Promise<boolean> {
  const results = [
    ...(await Promise.all([runNode('scripts/check.ts'), runNode('scripts/lint.ts')])),
    await runTests(['{src,scripts}/**/*.test.ts'], cores),
    // Each of these starts a host, a backend, a browser and agents, which together keep several cores busy.
    await runTests(['test/e2e/*.test.ts'], cores / 3),
  ];
  return !results.includes(false);
}

// One after the other, since both may need apt.
await Promise.all([ensureBrowser().then(ensureTestTools), ensureBuilt()]);
const hasPassed = await (chosenFiles.length > 0 ? runTests(chosenFiles, isOnDemand ? 1 : cores / 2) : runEverything());
if (!hasPassed) process.exitCode = 1;

// `npm test` checks and tests everything; `npm test -- FILE…` runs those tests alone.
import { availableParallelism } from 'node:os';
import { ensureBrowser } from './setup/browser.ts';
import { ensureBuilt } from './setup/builds.ts';
import { ensureTestTools } from './setup/debian.ts';
import { run } from './setup/run.ts';

const TEST_TIMEOUT_MS = 240_000;
const cores = availableParallelism();
const chosenFiles = process.argv.slice(2);
// Those fetch programs, or run long on purpose.
const isOnDemand = chosenFiles.some((file) => file.includes('on-demand'));

const runNode = (...args: string[]) => run(process.execPath, args);

const runTests = (files: readonly string[], filesAtOnce: number) =>
  runNode(
    '--test',
    '--test-reporter=spec',
    // A test that failed with a server still open must not hold up the run.
    '--test-force-exit',
    ...(isOnDemand ? [] : [`--test-timeout=${TEST_TIMEOUT_MS}`]),
    `--test-concurrency=${Math.ceil(filesAtOnce)}`,
    ...files,
  );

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

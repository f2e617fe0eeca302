import { findUnused, shrinkUnusedList } from './lint/unused.ts';
import { runTool } from './setup/run.ts';

if (await runTool('biome', ['check', '--write', ...process.argv.slice(2)])) {
  shrinkUnusedList(await findUnused());
} else {
  // In code that does not parse, what is unused cannot be told.
  process.exitCode = 1;
}

import { execFile } from 'node:child_process';
import { promisify } from 'node:util';
import { z } from 'zod';
import { ROOT, toolPath } from '../setup/run.ts';

const Names = z.array(z.object({ name: z.string() })).default([]);
const Report = z.object({
  issues: z.array(z.object({ file: z.string(), files: Names, exports: Names, types: Names, dependencies: Names })),
});

/** The files, exports and packages that no entry of `knip.jsonc` reaches. */
export async function findUnusedFaults(): Promise<string[]> {
  const args = [toolPath('knip'), '--production', '--reporter=json', '--no-exit-code'];
  const { stdout } = await promisify(execFile)(process.execPath, args, { cwd: ROOT });
  return Report.parse(JSON.parse(stdout))
    .issues.flatMap(({ file, files, exports, types, dependencies }) => [
      ...files.map(() => file),
      ...[...exports, ...types, ...dependencies].map(({ name }) => `${file} ${name}`),
    ])
    .sort()
    .map((entry) => `${entry} is unused: ${adviseOn(entry)}.`);
}

function adviseOn(entry: string): string {
  if (entry.startsWith('package.json ')) return 'import the package or uninstall it';
  return entry.includes(' ')
    ? 'use it (tests do not count), delete it, or tag it @public if it is meant to have no user here'
    : 'import it (tests do not count), delete it, or name it in knip.jsonc if it is started by its path';
}

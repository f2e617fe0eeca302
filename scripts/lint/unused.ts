import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { z } from 'zod';
import { ROOT, toolPath } from '../setup/run.ts';

/** What was unused when the check began: a file, or a file and a name in it, a line. It only shrinks. */
const LIST = 'scripts/lint/unused.txt';

const Names = z.array(z.object({ name: z.string() })).default([]);
const Report = z.object({
  issues: z.array(z.object({ file: z.string(), files: Names, exports: Names, types: Names, dependencies: Names })),
});

/** The files, exports and packages that no entry of `knip.jsonc` reaches, written as the list has them. */
export async function findUnused(): Promise<string[]> {
  const args = [toolPath('knip'), '--production', '--reporter=json', '--no-exit-code'];
  const { stdout } = await promisify(execFile)(process.execPath, args, { cwd: ROOT });
  return Report.parse(JSON.parse(stdout))
    .issues.flatMap(({ file, files, exports, types, dependencies }) => [
      ...files.map(() => file),
      ...[...exports, ...types, ...dependencies].map(({ name }) => `${file} ${name}`),
    ])
    .sort();
}

export function findUnusedFaults(unused: readonly string[], listed: readonly string[]): string[] {
  return [
    ...unused.filter((entry) => !listed.includes(entry)).map((entry) => `${entry} is unused: ${adviseOn(entry)}.`),
    ...listed
      .filter((entry) => !unused.includes(entry))
      .map((entry) => `${entry} is no longer unused: run \`npm run format\`, which takes it out of ${LIST}.`),
  ];
}

export function readUnusedList(): string[] {
  return readFileSync(join(ROOT, LIST), 'utf8').split(/\r?\n/).filter(Boolean);
}

export function shrinkUnusedList(unused: readonly string[]): void {
  const remaining = new Set(readUnusedList().filter((entry) => unused.includes(entry)));
  const lines = [...remaining].sort().map((entry) => `${entry}\n`);
  writeFileSync(join(ROOT, LIST), lines.join(''));
}

function adviseOn(entry: string): string {
  if (entry.startsWith('package.json ')) return 'import the package or uninstall it';
  return entry.includes(' ')
    ? 'use it (tests do not count), delete it, or tag it @public if it is meant to have no user here'
    : 'import it (tests do not count), delete it, or name it in knip.jsonc if it is started by its path';
}

import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

/** The options of a test that runs these programs. It is skipped without them, except in CI, which runs every test. */
export function needsLinuxTools(...tools: string[]): { skip: string | false } {
  if (process.platform !== 'linux') return { skip: 'it needs Linux' };
  const missing = tools.find((tool) => !isOnPath(tool));
  if (missing && process.env.CI) {
    throw new Error(`${missing} is not installed: see that its package is in scripts/setup/debian-packages.txt.`);
  }
  return { skip: missing ? `${missing} is not installed` : false };
}

function isOnPath(tool: string): boolean {
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, tool)));
}

import { appendFileSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { format } from 'node:util';

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

const KEPT_FILES = 14;
// The person may have chosen a folder that holds other things.
const OWN_FILE = /^orvel-rure-\d{4}-\d\d-\d\d\.log$/;

/** Writes to one file a day, and at once: the last lines before a crash matter most. Throws when it cannot. */
export function createLogFile(folder: string, now = () => new Date()) {
  let currentName: string | undefined;

  return (level: LogLevel, values: readonly unknown[]): void => {
    const time = now().toISOString();
    const name = getFileName(time);
    if (name !== currentName) {
      mkdirSync(folder, { recursive: true });
      const earlier = readdirSync(folder).filter((other) => OWN_FILE.test(other) && other < name);
      for (const old of earlier.sort().slice(0, 1 - KEPT_FILES)) rmSync(join(folder, old), { force: true });
      currentName = name;
    }
    const text = format(...values).replaceAll('\n', '\n    ');
    appendFileSync(join(folder, name), `${time} ${level.padEnd(5)} ${text}\n`, { mode: 0o600 });
  };
}

/** How many warnings and errors were logged since a time, which lies at most a day back. */
export async function countProblems(folder: string, since: Date): Promise<{ warnings: number; errors: number }> {
  const from = since.toISOString();
  const names = new Set([from, new Date().toISOString()].map(getFileName));
  // A day on which the application did not run has no file.
  const texts = await Promise.all([...names].map((name) => readFile(join(folder, name), 'utf8').catch(() => '')));
  const entries = [...texts.join('').matchAll(/^(\S+) (warn|error) /gm)].filter(([, time = '']) => time >= from);
  const errors = entries.filter(([, , level]) => level === 'error').length;
  return { warnings: entries.length - errors, errors };
}

function getFileName(time: string): string {
  return `orvel-rure-${time.slice(0, 10)}.log`;
}

import { closeSync, openSync, readFileSync, writeSync } from 'node:fs';

// Counted from the field after the program's name in /proc/self/stat.
const ENVIRONMENT_START_FIELD = 47;

/** Takes a variable away from the programs that we start, and on Linux from those that look at us. */
export function eraseVariable(name: string): void {
  const value = process.env[name];
  delete process.env[name];
  if (!value || process.platform !== 'linux') return;
  try {
    overwriteAtStart(`${name}=${value}`);
  } catch (error) {
    console.warn(`[process] Programs of this user can read ${name} in our environment:`, error);
  }
}

/** `ps e` and /proc go on showing the environment that a process was started with, out of that process's memory. */
function overwriteAtStart(entry: string): void {
  const offset = readFileSync('/proc/self/environ').indexOf(entry);
  if (offset < 0) return;
  const status = readFileSync('/proc/self/stat', 'utf8');
  const start = Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[ENVIRONMENT_START_FIELD]);
  if (!(start > 0)) throw new Error('The system does not tell where the environment is');
  const blank = Buffer.alloc(Buffer.byteLength(entry));
  const memory = openSync('/proc/self/mem', 'r+');
  try {
    writeSync(memory, blank, 0, blank.length, start + offset);
  } finally {
    closeSync(memory);
  }
}

import { execFile } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { promisify } from 'node:util';

const QUERY_LIMIT_MS = 3_000;
/** Linux counts in hundredths of a second here, whatever the kernel's own rate. */
const TICK_MS = 10;

/** In milliseconds since the epoch, good to a second or so; nothing when there is no such process. */
export async function readProcessStartTime(pid: number): Promise<number | undefined> {
  try {
    const startedAt = await askSystem(pid);
    return Number.isNaN(startedAt) ? undefined : startedAt;
  } catch {
    // Each of the ways fails for a process that has gone.
    return undefined;
  }
}

async function askSystem(pid: number): Promise<number> {
  switch (process.platform) {
    case 'linux':
      // Measured from our own start, because containers give a boot time that these ticks do not count from.
      return performance.timeOrigin + ((await readStartTicks(pid)) - (await readStartTicks(process.pid))) * TICK_MS;
    case 'win32':
      return askForDate('powershell', ['-NoProfile', '-Command', `(Get-Process -Id ${pid}).StartTime.ToString('o')`]);
    default:
      return askForDate('ps', ['-o', 'lstart=', '-p', String(pid)]);
  }
}

async function readStartTicks(pid: number): Promise<number> {
  const status = await readFile(`/proc/${pid}/stat`, 'utf8');
  // The 22nd field. The second is the program's name in brackets, and may hold blanks and brackets itself.
  return Number(status.slice(status.lastIndexOf(')') + 2).split(' ')[19]);
}

async function askForDate(command: string, args: string[]): Promise<number> {
  const options = { env: { ...process.env, LC_ALL: 'C' }, timeout: QUERY_LIMIT_MS, windowsHide: true };
  const { stdout } = await promisify(execFile)(command, args, options);
  return Date.parse(stdout.trim());
}

import { hasErrorCode } from '../../../common/values.ts';

const POLL_INTERVAL_MS = 1_000;

/** Calls `onGone` once when the process has ended, however it ended. */
export function watchParent(pid: number, onGone: () => void): void {
  // A killed parent that nobody has waited for still answers signals, but its children are handed on at once.
  const isOwnParent = process.ppid === pid;
  const timer = setInterval(() => {
    if (isAlive(pid) && !(isOwnParent && process.ppid !== pid)) return;
    clearInterval(timer);
    onGone();
  }, POLL_INTERVAL_MS).unref();
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch (error) {
    return hasErrorCode(error, 'EPERM');
  }
}

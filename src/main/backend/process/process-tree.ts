import { type ChildProcess, spawn } from 'node:child_process';

export type StopSignal = 'SIGTERM' | 'SIGKILL';

export const isWindows = process.platform === 'win32';

export function hasEnded(child: ChildProcess): boolean {
  return child.pid === undefined || child.exitCode !== null || child.signalCode !== null;
}

export async function killBackendProcessTree(child: ChildProcess, signal: StopSignal): Promise<void> {
  if (child.pid === undefined) return;
  // The id of an ended child may belong to another program by now; only what is left of its group is ours.
  if (isWindows) {
    if (!hasEnded(child)) await runTaskkill(child.pid, signal === 'SIGKILL');
  } else if (!trySignal(-child.pid, signal) && !hasEnded(child)) {
    trySignal(child.pid, signal);
  }
}

/** A negative id names a process group; signal 0 only asks whether the target is there. */
export function trySignal(id: number, signal: StopSignal | 0): boolean {
  try {
    return process.kill(id, signal);
  } catch {
    // Gone, or not ours.
    return false;
  }
}

export function runTaskkill(pid: number, isForced: boolean): Promise<void> {
  const args = [...(isForced ? ['/F'] : []), '/PID', String(pid), '/T'];
  return new Promise((resolve) => {
    const finish = () => resolve();
    spawn('taskkill', args, { stdio: 'ignore', windowsHide: true }).once('error', finish).once('exit', finish);
  });
}

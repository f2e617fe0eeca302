import { execFileSync } from 'node:child_process';

export interface RunningProcess {
  pid: number;
  parentPid: number;
  command: string;
}

/** The living processes of this machine. Those that have ended but were not yet collected are left out. */
export function listProcesses(): RunningProcess[] {
  const table = execFileSync('ps', ['-A', '-ww', '-o', 'pid=,ppid=,stat=,command='], {
    encoding: 'utf8',
    maxBuffer: Number.POSITIVE_INFINITY,
  });
  return [...table.matchAll(/^\s*(\d+)\s+(\d+)\s+[^Z\s]\S*\s+(.*)$/gm)].map(([, pid, parentPid, command = '']) => ({
    pid: Number(pid),
    parentPid: Number(parentPid),
    command,
  }));
}

export function isRunning(pid: number): boolean {
  return listProcesses().some((running) => running.pid === pid);
}

export function readMemoryMb(pid: number | undefined): number {
  return Number(execFileSync('ps', ['-o', 'rss=', '-p', String(pid)], { encoding: 'utf8' })) / 1024;
}

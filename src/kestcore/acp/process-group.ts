import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';
import { hasErrorCode } from '../../common/values.ts';

// Short enough that the backend's own stop is through before its host loses patience.
const GRACE_MS = 2_000;
const IS_WINDOWS = process.platform === 'win32';
const run = promisify(execFile);

export interface GroupCommand {
  command: string;
  args: readonly string[];
  cwd: string;
  /** Laid over our own environment. */
  env: Record<string, string>;
  /** `command` is a whole command line. */
  shell?: boolean;
}

export interface Exit {
  code: number | null;
  signal: NodeJS.Signals | null;
}

export type ProcessGroup = Awaited<ReturnType<typeof startProcessGroup>>;

/** Starts a command in a process group of its own. Rejects when it cannot start. */
export async function startProcessGroup({ command, args, cwd, env, shell }: GroupCommand) {
  const child = spawn(command, args, {
    cwd,
    env: { ...process.env, ...env },
    shell,
    detached: !IS_WINDOWS,
    windowsHide: true,
  });
  const exited = new Promise<Exit>((resolve) => child.once('exit', (code, signal) => resolve({ code, signal })));
  await once(child, 'spawn');
  const pid = Number(child.pid);
  // A broken pipe only means that the child is gone, which `exited` reports.
  child.stdin.on('error', () => {});

  async function end(): Promise<void> {
    const isRunning = child.exitCode === null && child.signalCode === null;
    if (IS_WINDOWS) {
      if (isRunning) await killWindowsTree(pid);
      await exited;
      return;
    }
    const groups = isRunning ? groupsBelow(pid, await listProcesses()) : [pid];
    signalGroups(groups, 'SIGTERM');
    const timer = setTimeout(() => signalGroups(groups, 'SIGKILL'), GRACE_MS);
    await exited;
    clearTimeout(timer);
    // The leader may have obeyed while one of its commands did not.
    signalGroups(groups, 'SIGKILL');
  }

  let stopped: Promise<void> | undefined;
  /** Ends the process and all that it started, also in groups of their own. */
  const stop = () => (stopped ??= end());
  return { pid, stdin: child.stdin, stdout: child.stdout, stderr: child.stderr, exited, stop };
}

export interface RunningProcess {
  pid: number;
  parentPid: number;
  groupId: number;
  startedAtMs: number;
}

/** Empty where there is no `ps`; callers then deal with the one group they know. */
export async function listProcesses(): Promise<RunningProcess[]> {
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid=,pgid=,etime='], { maxBuffer: 2 ** 26 }).catch(() => ({
    stdout: '',
  }));
  return [...stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)\s*$/gm)].map((match) => {
    const [, pid = 0, parentPid = 0, groupId = 0, days = 0, hours = 0, minutes = 0, seconds = 0] = match.map((field) =>
      Number(field ?? 0),
    );
    const ageSeconds = ((days * 24 + hours) * 60 + minutes) * 60 + seconds;
    return { pid, parentPid, groupId, startedAtMs: Date.now() - ageSeconds * 1000 };
  });
}

/** The group that `leader` leads, and the groups that its descendants have founded. */
export function groupsBelow(leader: number, processes: readonly RunningProcess[]): number[] {
  const children = Map.groupBy(processes, ({ parentPid }) => parentPid);
  const family = new Set([leader]);
  const groups = [leader];
  for (const member of family) {
    for (const { pid, groupId } of children.get(member) ?? []) {
      family.add(pid);
      if (groupId === pid) groups.push(pid);
    }
  }
  return groups;
}

export function signalGroups(groupIds: readonly number[], signal: NodeJS.Signals): void {
  for (const groupId of groupIds) {
    try {
      process.kill(-groupId, signal);
    } catch (error) {
      // macOS answers EPERM for a group of which only zombies are left.
      if (!hasErrorCode(error, 'ESRCH', 'EPERM')) throw error;
    }
  }
}

export async function killWindowsTree(pid: number): Promise<void> {
  // It fails when the process has ended in the meantime, which is what we wanted.
  await run('taskkill', ['/PID', String(pid), '/T', '/F']).catch(() => {});
}

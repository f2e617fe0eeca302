import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { hasErrorCode } from '../../../common/values.ts';

// Short enough that the backend's own stop is through before its host loses patience.
const GRACE_MS = 2_000;
const STRAGGLER_GRACE_MS = 300;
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
    await killStragglers(groups.map((groupId) => -groupId));
  }

  async function markChildren(): Promise<() => Promise<void>> {
    const known = readDescendantIds(pid) ?? new Set(descendantsOf(pid, await listProcesses()).map((each) => each.pid));
    return async () => {
      const targets = descendantsOf(pid, await listProcesses())
        .filter((each) => !known.has(each.pid))
        .map((each) => (each.groupId === each.pid ? -each.pid : each.pid));
      for (const target of targets) sendSignal(target, 'SIGTERM');
      await killStragglers(targets);
    };
  }

  let stopped: Promise<void> | undefined;
  /** Ends the process and all that it started, also in groups of their own. */
  const stop = () => (stopped ??= end());
  return { pid, stdin: child.stdin, stdout: child.stdout, stderr: child.stderr, exited, markChildren, stop };
}

/**
 * For a child without a group of its own. Call it before ending the child, while its descendants can still be told;
 * the function that it answers ends those that are left.
 */
export async function markDescendants(pid: number): Promise<() => Promise<void>> {
  if (IS_WINDOWS) await killWindowsTree(pid);
  const targets = IS_WINDOWS ? [] : descendantsOf(pid, await listProcesses()).map((each) => each.pid);
  return async () => {
    for (const target of targets) sendSignal(target, 'SIGTERM');
    await killStragglers(targets);
  };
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
  const founders = descendantsOf(leader, processes).filter(({ pid, groupId }) => pid === groupId);
  return [leader, ...founders.map(({ pid }) => pid)];
}

/** Every turn waits for this, and `ps` takes tens of milliseconds. Linux can tell at once. */
function readDescendantIds(ancestor: number): Set<number> | undefined {
  const found = new Set([ancestor]);
  try {
    for (const pid of found) {
      for (const thread of readdirSync(`/proc/${pid}/task`)) {
        const children = readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8');
        for (const child of children.match(/\d+/g) ?? []) found.add(Number(child));
      }
    }
    return found;
  } catch {
    // Another system, or a process that ended meanwhile: the caller asks `ps`.
    return undefined;
  }
}

function descendantsOf(ancestor: number, processes: readonly RunningProcess[]): RunningProcess[] {
  const children = Map.groupBy(processes, ({ parentPid }) => parentPid);
  const found = new Set(children.get(ancestor));
  for (const { pid } of found) for (const child of children.get(pid) ?? []) found.add(child);
  return [...found];
}

export function signalGroups(groupIds: readonly number[], signal: NodeJS.Signals): void {
  for (const groupId of groupIds) sendSignal(-groupId, signal);
}

/** For processes, or groups as negative ids, that were asked to end: they get a moment to remove their lock files. */
async function killStragglers(targets: readonly number[]): Promise<void> {
  const deadlineMs = Date.now() + STRAGGLER_GRACE_MS;
  while (Date.now() < deadlineMs && targets.some((target) => sendSignal(target, 0))) await delay(20);
  for (const target of targets) sendSignal(target, 'SIGKILL');
}

/** Says whether anyone was there. The signal 0 only asks that. */
function sendSignal(target: number, signal: NodeJS.Signals | 0): boolean {
  try {
    return process.kill(target, signal);
  } catch (error) {
    // macOS answers EPERM for a group of which only zombies are left.
    if (!hasErrorCode(error, 'ESRCH', 'EPERM')) throw error;
    return false;
  }
}

export async function killWindowsTree(pid: number): Promise<void> {
  // It fails when the process has ended in the meantime, which is what we wanted.
  await run('taskkill', ['/PID', String(pid), '/T', '/F']).catch(() => {});
}

import { execFile } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { hasErrorCode } from '../../../common/values.ts';

const STRAGGLER_GRACE_MS = 300;
/** Codex founds a group for the program in which its models' code runs. Linux cuts the name there. */
const AGENT_PART = /codex-code-mode/;
const run = promisify(execFile);

export interface RunningProcess {
  pid: number;
  parentPid: number;
  groupId: number;
  startedAtMs: number;
  /** Whether it belongs to its agent, and is no command that the agent began for a task. */
  isAgentPart: boolean;
}

/**
 * Empty where there is no `ps`; callers then deal with the one group they know. Leaves out those that have ended and wait
 * for somebody to notice, which in a container may be never.
 */
export async function listProcesses(): Promise<RunningProcess[]> {
  const { stdout } = await run('ps', ['-A', '-o', 'pid=,ppid=,pgid=,etime=,stat=,comm='], { maxBuffer: 2 ** 26 }).catch(
    () => ({
      stdout: '',
    }),
  );
  return [
    ...stdout.matchAll(/^\s*(\d+)\s+(\d+)\s+(\d+)\s+(?:(?:(\d+)-)?(\d+):)?(\d+):(\d+)\s+[^Z\s]\S*\s+(.*)$/gm),
  ].map((match) => {
    const [, pid = 0, parentPid = 0, groupId = 0, days = 0, hours = 0, minutes = 0, seconds = 0] = match.map((field) =>
      Number(field ?? 0),
    );
    const ageSeconds = ((days * 24 + hours) * 60 + minutes) * 60 + seconds;
    const isAgentPart = AGENT_PART.test(match.at(-1) ?? '');
    return { pid, parentPid, groupId, startedAtMs: Date.now() - ageSeconds * 1000, isAgentPart };
  });
}

/** The group that `leader` leads, and the groups that its descendants have founded. */
export function groupsBelow(leader: number, processes: readonly RunningProcess[]): number[] {
  const founders = descendantsOf(leader, processes).filter(({ pid, groupId }) => pid === groupId);
  return [leader, ...founders.map(({ pid }) => pid)];
}

/** Every turn waits for this, and `ps` takes tens of milliseconds. Linux can tell at once. */
export function readDescendantIds(ancestor: number): Set<number> | undefined {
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

export function descendantsOf(ancestor: number, processes: readonly RunningProcess[]): RunningProcess[] {
  const children = Map.groupBy(processes, ({ parentPid }) => parentPid);
  const found = new Set(children.get(ancestor));
  for (const { pid } of found) for (const child of children.get(pid) ?? []) found.add(child);
  return [...found];
}

export function signalGroups(groupIds: readonly number[], signal: NodeJS.Signals): void {
  for (const groupId of groupIds) sendSignal(-groupId, signal);
}

/** For processes, or groups as negative ids, that were asked to end: they get a moment to remove their lock files. */
export async function killStragglers(targets: readonly number[]): Promise<void> {
  const deadlineMs = Date.now() + STRAGGLER_GRACE_MS;
  while (Date.now() < deadlineMs && targets.some((target) => sendSignal(target, 0))) await delay(20);
  for (const target of targets) sendSignal(target, 'SIGKILL');
}

/** Says whether anyone was there. The signal 0 only asks that. */
export function sendSignal(target: number, signal: NodeJS.Signals | 0): boolean {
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

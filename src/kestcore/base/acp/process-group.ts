import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type GroupListener, noteGroups } from './noted-groups.ts';
import {
  descendantsOf,
  groupsBelow,
  killStragglers,
  killWindowsTree,
  listProcesses,
  type RunningProcess,
  readDescendantIds,
  sendSignal,
  signalGroups,
} from './processes.ts';
import { toWindowsLine } from './windows-line.ts';

// Short enough that the backend's own stop is through before its host loses patience.
const GRACE_MS = 2_000;
// An agent may announce a command when it already runs.
const ANNOUNCEMENT_DELAY_MS = 1_000;
const IS_WINDOWS = process.platform === 'win32';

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

/** Starts a command in a process group of its own. Rejects when it cannot start. Call `awaitFolder` first. */
export async function startProcessGroup({ command, args, cwd, env, shell }: GroupCommand) {
  const child = spawn(IS_WINDOWS && shell ? toWindowsLine(command) : command, args, {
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
  const notes = noteGroups(pid);
  void exited.then(notes.dropEnded);

  async function end(): Promise<void> {
    const isRunning = child.exitCode === null && child.signalCode === null;
    if (IS_WINDOWS) {
      if (isRunning) await killWindowsTree(pid);
      await exited;
      return notes.clear();
    }
    notes.dropEnded();
    if (!isRunning && notes.isEmpty()) return;
    const processes = await listProcesses();
    const noted = processes.length > 0 ? notes.findRunning(processes) : [pid];
    const groups = [...new Set([...(isRunning ? groupsBelow(pid, processes) : []), ...noted])];
    signalGroups(groups, 'SIGTERM');
    const timer = setTimeout(() => signalGroups(groups, 'SIGKILL'), GRACE_MS);
    await exited;
    clearTimeout(timer);
    await killStragglers(groups.map((groupId) => -groupId));
    notes.clear();
  }

  /** When the agent's first command was announced, ever and since the last mark. */
  let [firstCommandMs, markedCommandMs] = [Infinity, Infinity];

  function noteCommand(): void {
    firstCommandMs = Math.min(firstCommandMs, Date.now());
    markedCommandMs = Math.min(markedCommandMs, Date.now());
  }

  /**
   * What the agent has begun for its tasks. Whatever ran before its first command is none of that, such as an MCP
   * server that was slow to start; nor is what such a helper starts, such as a browser.
   */
  function findWork(processes: readonly RunningProcess[], sinceMs: number): RunningProcess[] {
    const isOlder = ({ startedAtMs }: RunningProcess, thanMs: number) => startedAtMs < thanMs - ANNOUNCEMENT_DELAY_MS;
    const helpers = descendantsOf(pid, processes).filter(
      (each) => each.pid === each.groupId && isOlder(each, firstCommandMs),
    );
    const helped = new Set(helpers.flatMap((helper) => descendantsOf(helper.pid, processes)));
    return processes.filter((each) => !isOlder(each, sinceMs) && !each.isAgentPart && !helped.has(each));
  }

  async function markChildren(): Promise<() => Promise<void>> {
    const known = readDescendantIds(pid) ?? new Set(descendantsOf(pid, await listProcesses()).map((each) => each.pid));
    markedCommandMs = Infinity;
    return async () => {
      const processes = await listProcesses();
      const work = new Set(findWork(processes, markedCommandMs));
      const targets = descendantsOf(pid, processes)
        .filter((each) => work.has(each) && !known.has(each.pid))
        .map((each) => (each.groupId === each.pid ? -each.pid : each.pid));
      for (const target of targets) sendSignal(target, 'SIGTERM');
      await killStragglers(targets);
    };
  }

  let stopped: Promise<void> | undefined;
  /** Ends the process and all that it started, also in groups of their own. */
  const stop = () => (stopped ??= end());
  return {
    pid,
    stdin: child.stdin,
    stdout: child.stdout,
    stderr: child.stderr,
    exited,
    /** Call it whenever the process may have started something. */
    noteActivity: notes.lookSoon,
    /** Tells now, and at each change, which groups somebody else has to end when we cannot. */
    watchGroups: (listener: GroupListener) => notes.watch(listener),
    noteCommand,
    markChildren,
    /** Whether a command that it began for a task still runs. Agents give each a group of its own. */
    async isWorking(): Promise<boolean> {
      const groupIds = notes.listIds().filter((id) => id !== pid);
      if (groupIds.length === 0 || firstCommandMs === Infinity) return false;
      return findWork(await listProcesses(), firstCommandMs).some(({ groupId }) => groupIds.includes(groupId));
    },
    stop,
  };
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

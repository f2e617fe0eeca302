import {
  descendantsOf,
  groupsBelow,
  listProcesses,
  type RunningProcess,
  readDescendantIds,
  sendSignal,
} from './processes.ts';

// Only Linux tells a process's children without the cost of `ps`.
const LOOK_DELAY_MS = process.platform === 'linux' ? 300 : 2_000;
// An agent says what it will run before it does, and then may be silent for as long as that runs.
const LAST_LOOK_DELAY_MS = 3_000;
// `ps` tells ages in whole seconds, and a process is noted a moment after it started.
const START_TOLERANCE_MS = 5_000;

/** A process group, by its id, which is that of the process that founded it. */
export interface NotedGroup {
  id: number;
  startedAtMs: number;
}

export type GroupListener = (groups: readonly NotedGroup[]) => void;

/**
 * Remembers the group that `leader` leads, and those that its descendants found. What a shell leaves running in the
 * background is nobody's descendant any more, and neither is anything once the leader is gone.
 */
export function noteGroups(leader: number) {
  let groups: readonly NotedGroup[] = [{ id: leader, startedAtMs: Date.now() }];
  let seenIds = new Set([leader]);
  let listener: GroupListener | undefined;
  let isLooking = false;
  let lastLook: NodeJS.Timeout | undefined;
  let looked = Promise.resolve();

  function set(next: readonly NotedGroup[]): void {
    const isSame = next.length === groups.length && next.every(({ id }, index) => id === groups[index]?.id);
    groups = next;
    if (!isSame) listener?.(groups);
  }

  const dropEnded = () => set(groups.filter(isAlive));

  async function look(): Promise<void> {
    // It can miss a child while another one ends, so it only tells that nothing has changed.
    const told = readDescendantIds(leader);
    if (told?.isSubsetOf(seenIds) && groups.every((group) => isOwn(group, told))) return dropEnded();
    const processes = await listProcesses();
    // The leader has ended meanwhile: what was noted last is all that will ever be known.
    if (!processes.some(({ pid }) => pid === leader)) return;
    seenIds = new Set([leader, ...descendantsOf(leader, processes).map(({ pid }) => pid)]);
    const newIds = groupsBelow(leader, processes).filter((id) => groups.every((known) => known.id !== id));
    const founded = processes
      .filter(({ pid }) => newIds.includes(pid))
      .map(({ pid: id, startedAtMs }) => ({ id, startedAtMs }));
    set([...groups.filter((group) => isOwn(group, seenIds)), ...founded].filter(isAlive));
  }

  /** One after the other: a slow look would take back what a later one has found. */
  function lookNext(): void {
    looked = looked.then(look);
  }

  return {
    dropEnded,
    isEmpty: () => groups.length === 0,
    listIds: () => groups.filter(isAlive).map(({ id }) => id),
    findRunning: (processes: readonly RunningProcess[]) => findRunning(groups, processes),
    clear: () => set([]),
    lookSoon(): void {
      if (process.platform === 'win32' || groups.length === 0) return;
      lastLook = lastLook?.refresh() ?? setTimeout(lookNext, LAST_LOOK_DELAY_MS).unref();
      if (isLooking) return;
      isLooking = true;
      setTimeout(() => {
        isLooking = false;
        lookNext();
      }, LOOK_DELAY_MS).unref();
    },
    watch(next: GroupListener): void {
      listener = next;
      next(groups);
    },
  };
}

/**
 * Those that still run. The id of one that has ended may be an unrelated program's by now; only the start time tells.
 * A group outlives its founder, and nobody else can get its id meanwhile.
 */
export function findRunning(groups: readonly NotedGroup[], processes: readonly RunningProcess[]): number[] {
  const running = groups.filter(({ id, startedAtMs }) => {
    const founder = processes.find(({ pid }) => pid === id);
    if (founder) return Math.abs(founder.startedAtMs - startedAtMs) <= START_TOLERANCE_MS;
    const members = processes.filter(({ groupId }) => groupId === id);
    return members.length > 0 && members.every((member) => member.startedAtMs >= startedAtMs - START_TOLERANCE_MS);
  });
  return running.map(({ id }) => id);
}

/** A program that lives on after it has left us did so on purpose, such as an editor that was opened for the person. */
function isOwn({ id }: NotedGroup, descendantIds: ReadonlySet<number>): boolean {
  return descendantIds.has(id) || !sendSignal(id, 0);
}

function isAlive({ id }: NotedGroup): boolean {
  return process.platform !== 'win32' && sendSignal(-id, 0);
}

/** What happens next in a team: whose turn it is, with which mail, and whether the run is over. No I/O here. */
import type { MemberRuntimeStatus, TeamSessionStatus } from '../../../common/records/team.ts';
import type { PauseCause, QueueEntry, StoredRun, StoredWork } from '../../data/teams/store.ts';

/** Two agents can thank each other for ever. */
export const AUTOMATIC_TURN_LIMIT = 100;

const KINDS_IN_ORDER: readonly QueueEntry['kind'][] = ['urgent', 'resume', 'user', 'member', 'report'];

interface Turn {
  /** Absent until the conversation has taken the message. */
  id?: string;
  /** They stay in the queue until the agent gets them, so a kill before that loses none. */
  entries: readonly QueueEntry[];
  startedAtMs?: number;
  isCancelled?: boolean;
}

export interface Slot {
  id: string;
  queue: readonly QueueEntry[];
  pause?: PauseCause;
  isRemoving?: boolean;
  runtime: MemberRuntimeStatus;
  runtimeError?: string;
  turn?: Turn;
  hasFailedTurn?: boolean;
}

export interface Progress {
  session: TeamSessionStatus;
  run?: StoredRun;
  slots: readonly Slot[];
}

type SlotEvent = { slotId: string } & (
  | { type: 'runtime'; status: MemberRuntimeStatus; error?: string }
  | { type: 'mail'; entry: QueueEntry }
  | { type: 'turnOpened'; turnId: string; entries: readonly QueueEntry[] }
  | { type: 'turnStarted'; turnId: string; atMs: number }
  | { type: 'turnEnded'; hasFailed?: boolean }
  | { type: 'cancelTurn' | 'pause' | 'releaseHeld' | 'dropHeld' | 'removing' }
);

export type TeamEvent =
  | SlotEvent
  | { type: 'session'; status: TeamSessionStatus }
  | { type: 'joined' | 'left'; slotId: string }
  | { type: 'cancelRun' };

export type Step =
  | { type: 'wake' | 'cancelTurn'; slotId: string }
  | { type: 'beginTurn'; slotId: string; entries: readonly QueueEntry[] };

export type EndedRun = Omit<StoredRun, 'status'> & { status: 'completed' | 'cancelled' | 'failed' };

/** After a start of the backend. What a cut-off turn had taken is not given again; its member is told to go on. */
export function restoreProgress(run: StoredRun | undefined, work: readonly StoredWork[]): Progress {
  const slots = work.map(({ id, queue, pause, isWorking }): Slot => {
    const resumes = isWorking && !queue.some(({ kind }) => kind === 'resume');
    return { id, pause, runtime: 'dormant', queue: resumes ? [{ kind: 'resume', mailId: '' }, ...queue] : queue };
  });
  return { session: 'stopped', run, slots: run ? slots : slots.map(endStop) };
}

export function toStoredWork({ id, queue, pause, turn }: Slot): StoredWork {
  return { id, queue, pause, isWorking: turn?.startedAtMs !== undefined && !turn.isCancelled };
}

/** The events count as one, so that no run ends between a member's last word and the notice of it. */
export function advance(before: Progress, events: readonly TeamEvent[], newRunId: string) {
  const steps: Step[] = [];
  const changed = judgeSession(events.reduce(apply, before));
  let run = changed.run;
  if (changed.slots.some((slot) => slot.turn || isDue(changed, slot))) {
    run ??= { id: newRunId, status: 'accepted', automaticTurns: 0 };
  }

  const slots = changed.slots.map((slot): Slot => {
    const slotId = slot.id;
    const former = before.slots.find(({ id }) => id === slotId)?.turn;
    if (slot.turn?.isCancelled && (!former?.isCancelled || former.id !== slot.turn.id)) {
      steps.push({ type: 'cancelTurn', slotId });
    }
    if (!run || slot.turn || !isDue(changed, slot) || slot.runtime === 'pending') return slot;
    const entries = pickEntries(slot);
    const isAutomatic = !entries.some(isFromUser);
    if (isAutomatic && run.automaticTurns >= AUTOMATIC_TURN_LIMIT) {
      run = { ...run, cut: 'round_limit' };
      return { ...slot, pause: 'limit' };
    }
    if (slot.runtime === 'dormant') {
      steps.push({ type: 'wake', slotId });
      return { ...slot, runtime: 'pending' };
    }
    if (isAutomatic) run = { ...run, automaticTurns: run.automaticTurns + 1 };
    steps.push({ type: 'beginTurn', slotId, entries });
    return { ...slot, turn: { entries } };
  });

  const progress: Progress = { ...changed, run, slots };
  if (slots.some((slot) => slot.turn || isDue(progress, slot))) return { progress, steps };
  const endedRun: EndedRun | undefined = run && { ...run, status: judgeEnd(progress, run) };
  return { progress: { ...progress, run: undefined, slots: slots.map(endStop) }, steps, endedRun };
}

export function isFromUser({ kind }: QueueEntry): boolean {
  return kind === 'urgent' || kind === 'user';
}

/** The member has work that will be done without anybody's help. */
export function isDue({ session }: Progress, slot: Slot): boolean {
  const isBlocked = slot.isRemoving || slot.runtime === 'failed' || session === 'stopped';
  return !isBlocked && listOpen(slot).length > 0;
}

/** What the member gets without anybody's word. */
export function listOpen({ pause, queue }: Slot): readonly QueueEntry[] {
  return pause ? [] : queue.filter(({ isHeld }) => !isHeld);
}

/** What waits for the user's word: the orders of a stopped member, and all that is left at the bound of turns. */
export function listHeld({ pause, queue }: Slot): readonly QueueEntry[] {
  return pause === 'limit' ? queue : queue.filter(({ kind, isHeld }) => (pause || isHeld) && kind !== 'report');
}

/**
 * The user's messages get a turn each. What teammates wrote meanwhile is read in one. What they reported while the leader
 * was stopped goes along with whatever it gets next.
 */
function pickEntries(slot: Slot): readonly QueueEntry[] {
  const open = listOpen(slot);
  const kind = KINDS_IN_ORDER.find((wanted) => open.some((entry) => entry.kind === wanted));
  const wanted = open.filter((entry) => entry.kind === kind);
  const chosen = kind === 'member' || kind === 'report' ? wanted : wanted.slice(0, 1);
  if (kind === 'resume') return chosen;
  return slot.queue.filter((entry) => chosen.includes(entry) || (entry.isHeld && !isHeldOrder(entry)));
}

function isHeldOrder({ kind, isHeld }: QueueEntry): boolean {
  return isHeld === true && kind !== 'report';
}

/** A running session counts as failed from a member's failure until that member runs. */
function judgeSession(progress: Progress): Progress {
  const { session, slots } = progress;
  const has = (status: MemberRuntimeStatus) => slots.some(({ runtime }) => runtime === status);
  if (session === 'ready' && has('failed')) return { ...progress, session: 'failed' };
  return session === 'failed' && !has('failed') && !has('pending') ? { ...progress, session: 'ready' } : progress;
}

function judgeEnd({ session, slots }: Progress, { cut, status }: StoredRun): EndedRun['status'] {
  if (cut === 'round_limit') return 'failed';
  const wasStopped = cut === 'stop' && slots.some(({ pause }) => pause);
  if (wasStopped || session === 'stopped' || status === 'cancelling') return 'cancelled';
  return slots.some(({ runtime, queue }) => runtime === 'failed' && queue.length > 0) ? 'failed' : 'completed';
}

function apply(progress: Progress, event: TeamEvent): Progress {
  const { run, slots } = progress;
  switch (event.type) {
    case 'session': {
      const parked = slots.map((slot): Slot => ({ ...cancelTurn(slot), runtime: 'dormant', hasFailedTurn: false }));
      return { ...progress, session: event.status, slots: event.status === 'stopped' ? parked : slots };
    }
    case 'joined':
      return { ...progress, slots: [...slots, { id: event.slotId, queue: [], runtime: 'dormant' }] };
    case 'left':
      return { ...progress, slots: slots.filter(({ id }) => id !== event.slotId) };
    case 'cancelRun': {
      const paused = slots.map((slot) => (slot.turn || slot.queue.some(({ isHeld }) => !isHeld) ? stop(slot) : slot));
      return { ...progress, run: run && { ...run, status: 'cancelling' }, slots: paused };
    }
    default: {
      const isUsersWord = event.type === 'mail' && isFromUser(event.entry);
      // A member whose turn is being ended may still write to one that has nothing to do.
      const isLate = event.type === 'mail' && !isUsersWord && run?.status === 'cancelling';
      const given: SlotEvent = isLate ? { ...event, entry: { ...event.entry, isHeld: true } } : event;
      const changed = slots.map((slot) => {
        const own = isUsersWord && slot.pause === 'limit' ? { ...slot, pause: undefined } : slot;
        return slot.id === event.slotId ? applyToSlot(own, given) : own;
      });
      return { ...progress, run: run && applyToRun(run, event), slots: changed };
    }
  }
}

function applyToRun(run: StoredRun, event: SlotEvent): StoredRun {
  if (event.type === 'turnStarted' && run.status === 'accepted') return { ...run, status: 'running' };
  if (event.type === 'pause') return { ...run, cut: run.cut ?? 'stop' };
  if (event.type !== 'mail' || !isFromUser(event.entry)) return run;
  const status = run.status === 'cancelling' ? 'running' : run.status;
  return { ...run, status, automaticTurns: 0, cut: run.cut === 'stop' ? 'stop' : undefined };
}

function applyToSlot(slot: Slot, event: SlotEvent): Slot {
  const { turn, queue } = slot;
  switch (event.type) {
    case 'runtime':
      return { ...slot, runtime: event.status, runtimeError: event.error };
    case 'mail': {
      // A start can fail for a moment, so each message tries it again.
      const runtime = slot.runtime === 'failed' ? 'dormant' : slot.runtime;
      const { entry } = event;
      if (!isFromUser(entry)) return { ...slot, runtime, queue: [...queue, entry] };
      const mailed = { ...slot, runtime, queue: [...(slot.pause ? hold(queue) : queue), entry], pause: undefined };
      return entry.kind === 'urgent' ? cancelTurn(mailed) : mailed;
    }
    case 'turnOpened':
      return turn?.id === event.turnId
        ? slot
        : { ...slot, turn: { ...turn, id: event.turnId, entries: event.entries } };
    case 'turnStarted': {
      // A turn that we did not ask for, such as that of a scheduled task, holds the slot like any other.
      const own: Turn = turn?.id === event.turnId ? turn : { id: event.turnId, entries: [] };
      // A turn that was cancelled before this moment never reaches the agent.
      const entries = own.isCancelled ? [] : own.entries;
      return {
        ...slot,
        queue: queue.filter((entry) => !entries.includes(entry)),
        turn: { ...own, entries, startedAtMs: event.atMs },
      };
    }
    case 'turnEnded':
      return { ...slot, turn: undefined, hasFailedTurn: event.hasFailed };
    case 'cancelTurn':
      return cancelTurn(slot);
    case 'pause':
      return stop(slot);
    case 'releaseHeld':
      // The others stay the same objects: a turn that is just beginning takes its own out of the queue by them.
      return {
        ...slot,
        pause: undefined,
        queue: queue.map((entry) => (isHeldOrder(entry) ? withoutHold(entry) : entry)),
      };
    case 'dropHeld':
      return { ...slot, queue: queue.filter((entry) => !listHeld(slot).includes(entry)) };
    case 'removing':
      return { ...cancelTurn(slot), isRemoving: true };
  }
}

/** A stop ends with its run. What it has held back stays so. */
function endStop(slot: Slot): Slot {
  return slot.pause === 'user' ? { ...slot, pause: undefined, queue: hold(slot.queue) } : slot;
}

function hold(queue: readonly QueueEntry[]): readonly QueueEntry[] {
  return queue.map((entry) => ({ ...entry, isHeld: true }));
}

function withoutHold({ isHeld, ...entry }: QueueEntry): QueueEntry {
  return entry;
}

function cancelTurn(slot: Slot): Slot {
  return slot.turn ? { ...slot, turn: { ...slot.turn, isCancelled: true } } : slot;
}

function stop(slot: Slot): Slot {
  return { ...cancelTurn(slot), pause: 'user' };
}

/** A team's progress in the words of the windows. */
import { isDeepStrictEqual } from 'node:util';
import type { MemberAvailability, SlotRezu, TeamRun } from '../../../common/records/team.ts';
import type { Broadcast } from '../../base/realtime/events.ts';
import type { StoredRun } from '../../data/teams/store.ts';
import { type EndedRun, isDue, isFromUser, listHeld, listOpen, type Progress, type Slot } from './progress.ts';

const SLOW_TURN_MS = 10 * 60_000;

const RUN_EVENTS = {
  accepted: 'team.runAccepted',
  running: 'team.runStarted',
  cancelling: 'team.runUpdated',
  completed: 'team.runCompleted',
  cancelled: 'team.runCancelled',
  failed: 'team.runFailed',
} as const;

export function describeWork(progress: Progress, slot: Slot, nowMs = Date.now()): SlotRezu {
  const turn = isStopped(slot) ? undefined : slot.turn;
  const waiting = listWaiting(slot).filter((entry) => !turn?.entries.includes(entry));
  const foregroundCount = waiting.filter(isFromUser).length;
  const startedAtMs = turn?.startedAtMs ?? null;
  const elapsedMs = startedAtMs === null ? null : nowMs - startedAtMs;
  return {
    slot_id: slot.id,
    state: describeState(progress, slot),
    active_turn_id: turn?.id ?? null,
    active_turn_started_at_ms: startedAtMs,
    active_turn_elapsed_ms: elapsedMs,
    active_turn_slow: elapsedMs === null ? null : elapsedMs > SLOW_TURN_MS,
    active_turn_slow_threshold_ms: elapsedMs === null ? null : SLOW_TURN_MS,
    queued_foreground_count: foregroundCount,
    queued_background_count: waiting.length - foregroundCount,
    held_count: listHeld(slot).length,
    blocked_reason: describeBlock(progress, slot),
  };
}

export function describeRun(team_id: string, progress: Progress, run: StoredRun | EndedRun): TeamRun {
  const slot_rezu = progress.slots.map((slot) => describeWork(progress, slot));
  return { team_id, team_run_id: run.id, status: run.status, reason: run.cut, slot_rezu };
}

export function describeStatus({ runtime, turn, hasFailedTurn }: Slot): string {
  if (turn) return 'working';
  // Some agents end with the turn in which they fail, as for want of a sign-in.
  if (runtime === 'failed' || (runtime !== 'pending' && hasFailedTurn)) return 'error';
  return runtime === 'ready' ? 'idle' : runtime;
}

export function describeAvailability({ session }: Progress, slot: Slot): MemberAvailability {
  if (session === 'stopped') return 'session_stopped';
  if (slot.isRemoving) return 'removing';
  if (slot.runtime !== 'ready') return slot.runtime === 'pending' ? 'initializing' : slot.runtime;
  return slot.turn || listOpen(slot).length > 0 ? 'busy' : 'ready';
}

interface Change {
  team_id: string;
  before: Progress;
  after: Progress;
  endedRun?: EndedRun;
  conversationOf(slotId: string): string;
}

/** Tells the windows whatever differs. A run is announced before its work, and its end after it. */
export function announceChange(broadcast: Broadcast, change: Change): void {
  const { team_id, before, after, endedRun } = change;
  const tellRun = (run: StoredRun | EndedRun) => broadcast(RUN_EVENTS[run.status], describeRun(team_id, after, run));
  if (after.session !== before.session) broadcast('team.sessionStatusChanged', { team_id, status: after.session });
  if (after.run && after.run.status !== before.run?.status) tellRun(after.run);
  for (const slot of after.slots) announceSlot(broadcast, change, slot);
  if (endedRun) tellRun(endedRun);
}

function announceSlot(broadcast: Broadcast, { team_id, before, after, conversationOf }: Change, slot: Slot): void {
  const former = before.slots.find(({ id }) => id === slot.id);
  if (!former) return;
  const who = { team_id, slot_id: slot.id };
  if (slot.runtime !== former.runtime) {
    const report = { conversation_id: conversationOf(slot.id), status: slot.runtime, error: slot.runtimeError };
    broadcast('team.agentRuntimeStatusChanged', { ...who, ...report });
  }
  const [wasRunning, isRunning] = [former, slot].map(({ turn }) => turn?.startedAtMs !== undefined);
  if (isRunning && !wasRunning) broadcast('team.childTurnStarted', who);
  if (wasRunning && !isRunning) {
    broadcast(former.turn?.isCancelled ? 'team.childTurnCancelled' : 'team.childTurnCompleted', who);
  }
  const status = describeStatus(slot);
  if (status !== describeStatus(former)) broadcast('team.agentStatusChanged', { ...who, status });
  const nowMs = Date.now();
  const slot_rezu = describeWork(after, slot, nowMs);
  if (!isDeepStrictEqual(slot_rezu, describeWork(before, former, nowMs))) {
    broadcast('team.slotRezuChanged', { team_id, slot_rezu });
  }
}

/** Not what a leader will be told in passing. */
function listWaiting(slot: Slot) {
  return [...listOpen(slot), ...listHeld(slot)];
}

/** Work that is held up counts as paused: windows poll for as long as they see queued work without a run. */
function describeState(progress: Progress, slot: Slot): string {
  if (isStopped(slot)) return 'paused';
  if (slot.turn) return slot.turn.startedAtMs === undefined ? 'starting' : 'running';
  if (listWaiting(slot).length === 0) return 'idle';
  return isDue(progress, slot) ? 'queued' : 'paused';
}

/** True also while the member's last turn still ends. One that a schedule has begun meanwhile is shown. */
function isStopped({ pause, turn }: Slot): boolean {
  return pause !== undefined && (!turn || turn.isCancelled === true);
}

function describeBlock({ session }: Progress, { isRemoving, runtime }: Slot): SlotRezu['blocked_reason'] {
  if (session === 'stopped') return 'session_stopped';
  if (isRemoving) return 'removing';
  if (runtime === 'pending') return 'runtime_starting';
  return runtime === 'failed' ? 'runtime_failed' : undefined;
}

/**
 * For each conversation: may the user send, is the agent working, is a stop or restart in flight? The backend's
 * runtime block is merged with what this window has just done. No I/O here: each operation returns its log entries.
 */
import type { ConversationRuntimeState } from '../../../common/records/conversation.ts';
import { createEndedTurns } from './ended-turns.ts';
import {
  afterBusyConflict,
  afterFailedSend,
  applyRuntimeSummary,
  type ConversationRuntimeView,
  createDefaultRuntimeView,
  isStaleAfterCompleted,
  RELEASED,
  type RuntimePendingRecord,
  takesMidturnMessages,
} from './runtime/view.ts';

export type { ConversationRuntimeView };
export { takesMidturnMessages };

export interface RuntimeViewLogEntry {
  level: 'info' | 'warn';
  event: string;
  data: Record<string, unknown>;
}

export type RuntimeSendFailure =
  | { kind: 'ordinary'; reason: string }
  | { kind: 'busy_conflict'; reason: string; busyKind?: string; status?: number; code?: string };

type Summary = ConversationRuntimeState;
type Logs = RuntimeViewLogEntry[];

/**
 * An entry is made on first use and kept until dropRuntimeView. Each commit replaces the view,
 * while the record is changed in place, which by itself tells no listener.
 */
const entries = new Map<string, { view: ConversationRuntimeView; record: RuntimePendingRecord }>();
const listeners = new Set<() => void>();

/** The same object until the next change. */
export function getRuntimeView(id: string): ConversationRuntimeView {
  return getEntry(id).view;
}

export function subscribeRuntimeView(listener: () => void): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/**
 * The explicit false overrides the true that commitRuntimeView sets by default, so any later
 * commit marks the view hydrated again.
 */
export function beginRuntimeHydrate(id: string): Logs {
  commitRuntimeView(id, { hydrated: false });
  return [];
}

export function hydrateRuntimeView(id: string, summary: Summary | null): Logs {
  const { record } = getEntry(id);
  // A missing summary still ends the hydration: the commit sets `hydrated` and leaves the other
  // fields as they were.
  if (!summary) return warn(commitRuntimeView(id), 'runtime_hydrate_missing_summary');
  if (isStaleAfterCompleted(summary, record)) {
    return ignoreStale(id, summary, 'runtime_hydrated', { turn_id: summary.turn_id, source: 'hydrate' });
  }
  // The record is merged in because the fetch may have overtaken a send: an idle summary then
  // shows as "starting", with sending closed, until the send is settled.
  const view = commitRuntimeView(id, applyRuntimeSummary(summary, record));
  return [...info(view, 'runtime_hydrated'), ...confirmRelease(view, 'hydrate')];
}

export function failRuntimeHydrate(id: string, reason: string): Logs {
  return warn(commitRuntimeView(id), 'runtime_hydrate_missing_summary', { reason });
}

export function recordSendStarted(id: string): Logs {
  const { view, record } = getEntry(id);
  record.isSendPending = true;
  record.pendingStopTurnId = null;
  // Only an idle conversation becomes "starting". A message sent into a running turn keeps that
  // turn's state.
  const state = view.state === 'idle' ? 'starting' : view.state;
  const next = commitRuntimeView(id, { state, isProcessing: true, canSendMessage: false, localSubmitting: true });
  return info(next, 'local_send_started');
}

export function recordSendAccepted(id: string, turn_id: string, summary: Summary, msg_id?: string): Logs {
  const { record } = getEntry(id);
  const ids = { turn_id, runtime_turn_id: summary.turn_id, ...(msg_id && { msg_id }) };
  // The end of a short turn can be reported before the answer to its send. Applying that answer
  // would show the ended turn as running.
  if (isStaleAfterCompleted(summary, record)) {
    return ignoreStale(id, summary, 'local_send_accepted', { ...ids, source: 'send_response' });
  }
  record.isSendPending = false;
  return info(commitRuntimeView(id, applyRuntimeSummary(summary)), 'local_send_accepted', ids);
}

/**
 * The kind only picks the transition; the other details go to the log. A busy conflict keeps
 * sending closed. An ordinary failure reopens it, but during an active turn only if the agent
 * takes messages in mid-turn.
 */
export function recordSendFailed(id: string, { kind, ...details }: RuntimeSendFailure): Logs {
  const { view, record } = getEntry(id);
  record.isSendPending = false;
  return kind === 'busy_conflict'
    ? info(commitRuntimeView(id, afterBusyConflict(view)), 'local_send_busy', details)
    : info(commitRuntimeView(id, afterFailedSend(view)), 'local_send_failed', details);
}

export function recordStopRequested(id: string, turn_id: string): Logs {
  const { view, record } = getEntry(id);
  record.pendingStopTurnId = turn_id;
  // The view shows a stop only for the turn that is active and processing. The record keeps the id
  // in any case, so a later summary of that turn, merged with the record, can still show it.
  const localStopping = view.activeTurnId === turn_id && view.isProcessing;
  return info(commitRuntimeView(id, { localStopping }), 'local_stop_requested', { turn_id });
}

export function recordStopAcknowledged(id: string, turn_id: string, summary: Summary): Logs {
  const { record } = getEntry(id);
  // The comparison keeps a late answer to an earlier stop from erasing the request to stop a newer
  // turn.
  if (record.pendingStopTurnId === turn_id) record.pendingStopTurnId = null;
  if (isStaleAfterCompleted(summary, record)) {
    return ignoreStale(id, summary, 'local_stop_acknowledged', { turn_id, source: 'stop_response' });
  }
  // The copy leaves out a pending send for this merge only; the record keeps its own value.
  const view = commitRuntimeView(id, applyRuntimeSummary(summary, { ...record, isSendPending: false }));
  return info(view, 'local_stop_acknowledged', { turn_id });
}

export function recordRestartStarted(id: string): Logs {
  const held = { isProcessing: true, canSendMessage: false, localSubmitting: false, localStopping: false };
  return info(commitRuntimeView(id, { state: 'restarting', ...held }), 'local_restart_started');
}

export function recordRestartSucceeded(id: string, summary: Summary): Logs {
  return info(commitRuntimeView(id, applyRuntimeSummary(summary)), 'local_restart_succeeded');
}

export function recordRestartFailed(id: string, summary: Summary | null, reason: string): Logs {
  // Without a summary the view is released rather than left at "restarting". RELEASED does not
  // cover localStopping, so that is cleared separately.
  const changes = summary ? applyRuntimeSummary(summary) : { ...RELEASED, localStopping: false };
  return warn(commitRuntimeView(id, changes), 'local_restart_failed', { reason });
}

/**
 * State, isProcessing and canSendMessage are left alone, so a turn whose stop failed goes on
 * showing as running.
 */
export function resetRuntimeLocalGate(id: string, reason: string): Logs {
  const view = commitRuntimeView(id, { localSubmitting: false, localStopping: false });
  return info(view, 'runtime_view_cleaned', { reason });
}

export function applyTurnCompleted(id: string, turn_id: string, summary: Summary | null): Logs {
  const { view, record } = getEntry(id);
  // Noted before the check below, so that late answers about this turn are recognised even when
  // the view has moved on to another.
  record.completedTurns.add(turn_id);
  // The end of turn "a" must not release the view while turn "b" is active. When either id is
  // empty the two can't be told apart, and the completion is applied.
  if (view.activeTurnId && turn_id && view.activeTurnId !== turn_id) {
    return warn(view, 'turn_completed_ignored_for_other_turn', { turn_id, active_turn_id: view.activeTurnId });
  }
  record.isSendPending = false;
  if (record.pendingStopTurnId === turn_id) record.pendingStopTurnId = null;
  if (!summary) return warn(commitRuntimeView(id), 'turn_completed_missing_runtime');
  const next = commitRuntimeView(id, applyRuntimeSummary(summary, record));
  return [...info(next, 'turn_completed_applied', { turn_id }), ...confirmRelease(next, 'turn_completed')];
}

export function dropRuntimeView(id: string): Logs {
  // Read from the map directly, since getEntry would create an entry for an unknown id. Such an id
  // yields no log entry.
  const view = entries.get(id)?.view;
  entries.delete(id);
  notify();
  return view ? info(view, 'runtime_view_cleaned', { reason: 'conversation_deleted' }) : [];
}

/**
 * Stores the default view it makes, so that repeated reads return one object. A new default for
 * each read would look like a change to a caller that compares by identity.
 */
function getEntry(id: string) {
  const entry = entries.get(id) ?? {
    view: createDefaultRuntimeView(id),
    record: { isSendPending: false, pendingStopTurnId: null, completedTurns: createEndedTurns() },
  };
  entries.set(id, entry);
  return entry;
}

/**
 * `changes` comes last so that it can override `hydrated`. The new view is stored before the
 * listeners run, because they read it through getRuntimeView. Even a commit without changes makes
 * a new object and notifies.
 */
function commitRuntimeView(id: string, changes?: Partial<ConversationRuntimeView>): ConversationRuntimeView {
  const entry = getEntry(id);
  const view = { ...entry.view, hydrated: true, ...changes };
  entry.view = view;
  notify();
  return view;
}

function notify(): void {
  // The copy fixes who is called in this round, even if a listener subscribes or unsubscribes
  // others meanwhile.
  for (const listener of [...listeners]) listener();
}

function ignoreStale(id: string, summary: Summary, event: string, details: object): Logs {
  return info(commitRuntimeView(id), event, {
    ...details,
    runtime_turn_id: summary.turn_id,
    stale_after_completed: true,
  });
}

/**
 * Adds an entry only if the merged view really is free; a summary that still holds the
 * conversation adds none.
 */
function confirmRelease(view: ConversationRuntimeView, source: string): Logs {
  return view.canSendMessage && !view.isProcessing ? info(view, 'runtime_release_confirmed', { source }) : [];
}

function logsAt(level: RuntimeViewLogEntry['level'], view: ConversationRuntimeView, event: string, details?: object) {
  const { supportsMidturnDelivery: _unlogged, ...fields } = view;
  return [{ level, event, data: { ...fields, ...details } }];
}

function info(view: ConversationRuntimeView, event: string, details?: object): Logs {
  return logsAt('info', view, event, details);
}

function warn(view: ConversationRuntimeView, event: string, details?: object): Logs {
  return logsAt('warn', view, event, details);
}

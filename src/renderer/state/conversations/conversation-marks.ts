/** The marks that the history shows beside each conversation: generating, waiting for a confirmation, unread. */
import type { ConversationRuntimeState } from '../../../common/records/conversation.ts';
import type { ResponseStreamEvent } from '../../../common/records/stream.ts';
import type { TurnCompletedEvent } from '../../../common/records/turn.ts';
import { onSignOut } from '../../base/auth/session.ts';
import { readStoredTexts, setStoredText } from '../../base/platform/local-storage.ts';
import { createStore, type ReadableStore } from '../../base/react/store.ts';
import { createEndedTurns, type EndedTurns } from './ended-turns.ts';
import { RUNTIME_VIEW_LOG_TAG, writeHostLog } from './host-log.ts';
import { GENERATING_STREAM_TYPES, getConfirmationIdFromStreamEvent, isTerminalStreamEvent } from './stream-frames.ts';

export interface ConversationMarks {
  generatingConversationIds: ReadonlySet<string>;
  waitingConfirmationConversationIds: ReadonlySet<string>;
  /** A turn ended while the person looked elsewhere. */
  completionUnreadConversationIds: ReadonlySet<string>;
  manualUnreadConversationIds: ReadonlySet<string>;
}

const MANUAL_UNREAD_STORAGE_KEY = 'conversation-manual-unread-ids';
/** Stands for the confirmations that a runtime block counts without naming them. */
const RUNTIME_PENDING_CONFIRMATION_ID = '__runtime_pending__';
const UNREAD_TURN_STATES = ['ai_waiting_input', 'error', 'stopped'];

const marks = createStore<ConversationMarks>({
  generatingConversationIds: new Set(),
  waitingConfirmationConversationIds: new Set(),
  completionUnreadConversationIds: new Set(),
  manualUnreadConversationIds: new Set(readStoredTexts(MANUAL_UNREAD_STORAGE_KEY)),
});
const pendingConfirmationIds = new Map<string, string[]>();
/** The conversations whose last turn was seen ending, each with that turn's id when it had one. */
const completedTurns = new Map<string, string | undefined>();
const endedTurns = new Map<string, EndedTurns>();
let activeConversationId: string | null = null;

onSignOut(() => {
  for (const id of Object.values(marks.get()).flatMap((ids) => [...ids])) forgetMarks(id);
  completedTurns.clear();
  endedTurns.clear();
});

export const conversationMarks: ReadableStore<ConversationMarks> = marks;

/** The conversation that the person is looking at, whose turns therefore never end unseen. */
export function setActiveConversation(id: string | null): void {
  activeConversationId = id;
}

export function clearCompletionUnread(id: string): void {
  setMark('completionUnreadConversationIds', id, false);
}

export function markManualUnread(id: string): void {
  setManualUnread(id, true);
}

export function clearManualUnread(id: string): void {
  setManualUnread(id, false);
}

export function reconcileGeneratingFromRuntime(id: string, isProcessing: boolean, turnId?: string | null): void {
  if (id && isProcessing && !isOver(id, turnId)) setGenerating(id, true, 'reconcile');
}

/** For a turn whose events this window has not heard. */
export function markRunningTurn(id: string, { turn_id, pending_confirmations }: ConversationRuntimeState): void {
  if (isOver(id, turn_id)) return;
  setGenerating(id, true, 'reconcile');
  markRuntimePendingConfirmations(id, pending_confirmations);
}

export function markRuntimePendingConfirmations(id: string, count: number): void {
  if (!id) return;
  if (count > 0) markConfirmation(id, RUNTIME_PENDING_CONFIRMATION_ID);
  else unmarkConfirmation(id, RUNTIME_PENDING_CONFIRMATION_ID);
}

export function unmarkConfirmation(id: string, confirmationId: string): void {
  const settled = [confirmationId, RUNTIME_PENDING_CONFIRMATION_ID];
  setConfirmations(id, pendingConfirmationIds.get(id)?.filter((open) => !settled.includes(open)) ?? []);
}

export function markStreamFrame(frame: ResponseStreamEvent): void {
  const { conversation_id: id, type, turn_id } = frame;
  if (isTerminalStreamEvent(frame)) {
    endTurn(id, turn_id, marks.get().generatingConversationIds.has(id), 'terminal');
    return;
  }
  const confirmationId = getConfirmationIdFromStreamEvent(frame);
  if (confirmationId) markConfirmation(id, confirmationId);
  if (!GENERATING_STREAM_TYPES.has(type)) return;
  if (isLate(frame)) {
    const data = { conversation_id: id, stream_type: type };
    writeHostLog({ level: 'warn', tag: RUNTIME_VIEW_LOG_TAG, message: 'late_stream_ignored_for_runtime', data });
    return;
  }
  completedTurns.delete(id);
  setGenerating(id, true, 'stream');
}

export function markTurnCompleted({ session_id, turn_id, state }: TurnCompletedEvent): void {
  endTurn(session_id, turn_id, UNREAD_TURN_STATES.includes(state), 'turnCompleted');
}

/** Puts the backend's word in the place of the events that were lost with the socket. */
export function catchUpMarks(id: string, isProcessing: boolean, confirmationCount: number): void {
  if (!isProcessing) setCompletionUnread(id);
  setGenerating(id, isProcessing, 'reconcile');
  setConfirmations(id, confirmationCount > 0 ? [RUNTIME_PENDING_CONFIRMATION_ID] : []);
}

export function forgetMarks(id: string): void {
  setGenerating(id, false, 'deleted');
  setConfirmations(id, []);
  clearCompletionUnread(id);
  clearManualUnread(id);
  completedTurns.delete(id);
  endedTurns.delete(id);
}

/** An answer may be so late that other turns have ended since the one that it names. */
function isOver(id: string, turnId: string | null | undefined): boolean {
  return turnId ? endedTurns.get(id)?.has(turnId) === true : completedTurns.has(id);
}

/** After the end of a turn only a start, or a frame that names another turn, is news. */
function isLate({ conversation_id, type, turn_id }: ResponseStreamEvent): boolean {
  if (type === 'start' || !completedTurns.has(conversation_id)) return false;
  return !completedTurns.get(conversation_id) || isOver(conversation_id, turn_id);
}

function endTurn(id: string, turnId: string | undefined, isNews: boolean, source: string): void {
  if (isNews) setCompletionUnread(id);
  completedTurns.set(id, turnId);
  endedTurns
    .set(id, endedTurns.get(id) ?? createEndedTurns())
    .get(id)
    ?.add(turnId);
  setGenerating(id, false, source);
  setConfirmations(id, []);
}

function setCompletionUnread(id: string): void {
  if (id !== activeConversationId) setMark('completionUnreadConversationIds', id, true);
}

function setGenerating(conversation_id: string, isOn: boolean, source: string): void {
  if (!setMark('generatingConversationIds', conversation_id, isOn)) return;
  const message = isOn ? 'sidebar_generating_on' : 'sidebar_generating_off';
  writeHostLog({ level: 'info', tag: 'conversationListSync', message, data: { conversation_id, source } });
}

function setManualUnread(id: string, isOn: boolean): void {
  if (setMark('manualUnreadConversationIds', id, isOn)) setStoredText(MANUAL_UNREAD_STORAGE_KEY, id, isOn);
}

function markConfirmation(id: string, confirmationId: string): void {
  setConfirmations(id, [...(pendingConfirmationIds.get(id) ?? []), confirmationId]);
}

function setConfirmations(id: string, confirmationIds: string[]): void {
  if (confirmationIds.length > 0) pendingConfirmationIds.set(id, confirmationIds);
  else pendingConfirmationIds.delete(id);
  setMark('waitingConfirmationConversationIds', id, confirmationIds.length > 0);
}

/** Answers whether anything changed; most frames of a turn change nothing, and no view hears of those. */
function setMark(kind: keyof ConversationMarks, id: string, isOn: boolean): boolean {
  if (marks.get()[kind].has(id) === isOn) return false;
  const ids = new Set(marks.get()[kind]);
  if (isOn) ids.add(id);
  else ids.delete(id);
  marks.set({ ...marks.get(), [kind]: ids });
  return true;
}

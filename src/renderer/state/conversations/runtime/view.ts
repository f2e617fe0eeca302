import type { ConversationRuntimeState } from '../../../../common/records/conversation.ts';
import type { EndedTurns } from '../ended-turns.ts';

export interface ConversationRuntimeView {
  conversation_id: string;
  activeTurnId: string | null;
  /** The backend's state, or the window's own "starting" and "restarting". */
  state: string;
  /** The agent is working, or the window is submitting. */
  isProcessing: boolean;
  canSendMessage: boolean;
  pendingConfirmations: number;
  hasBackendRuntime: boolean;
  localSubmitting: boolean;
  /** The view reflects a fetch or a local action. */
  hydrated: boolean;
  localStopping: boolean;
  supportsMidturnDelivery: boolean;
}

/** What this window has set going, against which it reads answers and events that arrive in any order. */
export interface RuntimePendingRecord {
  isSendPending: boolean;
  pendingStopTurnId: string | null;
  completedTurns: EndedTurns;
}

/** A view that is free to send. */
export const RELEASED = { state: 'idle', isProcessing: false, canSendMessage: true, localSubmitting: false };

export function createDefaultRuntimeView(conversation_id: string): ConversationRuntimeView {
  return {
    conversation_id,
    ...RELEASED,
    activeTurnId: null,
    pendingConfirmations: 0,
    hasBackendRuntime: false,
    hydrated: false,
    localStopping: false,
    supportsMidturnDelivery: false,
  };
}

export function applyRuntimeSummary(
  summary: ConversationRuntimeState,
  { isSendPending = false, pendingStopTurnId = null }: Partial<RuntimePendingRecord> = {},
): Partial<ConversationRuntimeView> {
  const { state, turn_id, is_processing, can_send_message, supports_midturn_delivery } = summary;
  const isCancelling = state === 'cancelling';
  const takesMessages = can_send_message || (supports_midturn_delivery && state !== 'waiting_confirmation');
  return {
    activeTurnId: turn_id ?? null,
    state: isSendPending && state === 'idle' ? 'starting' : state,
    isProcessing: isSendPending || isCancelling || is_processing,
    canSendMessage: !isSendPending && !isCancelling && takesMessages,
    pendingConfirmations: summary.pending_confirmations,
    hasBackendRuntime: true,
    localSubmitting: isSendPending,
    localStopping: pendingStopTurnId !== null && pendingStopTurnId === turn_id && (is_processing || isCancelling),
    supportsMidturnDelivery: supports_midturn_delivery === true,
  };
}

/** Such a summary is a late answer, and must not reopen a turn that has ended, be it the last one or an earlier one. */
export function isStaleAfterCompleted(summary: ConversationRuntimeState, record: RuntimePendingRecord): boolean {
  return summary.is_processing && record.completedTurns.has(summary.turn_id);
}

export function afterBusyConflict(view: ConversationRuntimeView): Partial<ConversationRuntimeView> {
  const isBusy = view.activeTurnId !== null || view.isProcessing || !view.canSendMessage;
  return {
    state: isBusy ? view.state : 'starting',
    isProcessing: !isBusy || view.isProcessing || !view.canSendMessage,
    canSendMessage: false,
    localSubmitting: false,
  };
}

/** A turn into which the message was sent goes on without it. */
export function afterFailedSend(view: ConversationRuntimeView): Partial<ConversationRuntimeView> {
  if (view.activeTurnId === null) return RELEASED;
  return { canSendMessage: takesMidturnMessages(view), localSubmitting: false };
}

/** Whether an agent takes messages in mid-turn: none does while it waits for the person, or stops. */
export function takesMidturnMessages({
  supportsMidturnDelivery,
  state,
}: Pick<ConversationRuntimeView, 'supportsMidturnDelivery' | 'state'>): boolean {
  return supportsMidturnDelivery && state !== 'waiting_confirmation' && state !== 'cancelling';
}

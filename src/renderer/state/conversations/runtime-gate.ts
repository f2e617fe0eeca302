import { useEffect, useMemo, useSyncExternalStore } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ConversationRuntimeState } from '../../../common/records/conversation.ts';
import { errorMessage } from '../../../common/values.ts';
import { getConversationOrNull } from './conversation-cache.ts';
import { markRuntimePendingConfirmations, reconcileGeneratingFromRuntime } from './conversation-marks.ts';
import { RUNTIME_VIEW_LOG_TAG, writeHostLog } from './host-log.ts';
import * as store from './runtime-view.ts';
import { CONFIRMATION_STREAM_TYPES } from './stream-frames.ts';

const REASON_MAX_LENGTH = 200;
const BUSY_RECHECK_MS = 3000;

let readCount = 0;
/** For each conversation the number of the latest read that has been answered. */
const answeredReads = new Map<string, number>();

/** Binds a view to a conversation's runtime view, and keeps that in step with the backend while it is mounted. */
export function useConversationRuntimeView(conversation_id = '') {
  const view = useSyncExternalStore(store.subscribeRuntimeView, () => store.getRuntimeView(conversation_id));
  const gate = useMemo(() => createRuntimeGate(conversation_id), [conversation_id]);
  useEffect(() => (conversation_id ? followRuntime(conversation_id) : undefined), [conversation_id]);
  return useMemo(() => {
    const { hydrated, state, isProcessing, canSendMessage, activeTurnId, supportsMidturnDelivery } = view;
    return { view, hydrated, state, isProcessing, canSendMessage, activeTurnId, supportsMidturnDelivery, ...gate };
  }, [view, gate]);
}

/** The steps that a sender records. Code outside React, such as a queue that sends unseen, makes its own gate. */
export function createRuntimeGate(id: string) {
  return {
    markSendStarted: () => writeRuntimeLogs(store.recordSendStarted(id)),
    markSendAccepted(turnId: string, runtime: ConversationRuntimeState, msgId?: string): void {
      writeRuntimeLogs(store.recordSendAccepted(id, turnId, runtime, msgId));
      reconcileGeneratingFromRuntime(id, runtime.is_processing, turnId);
    },
    markSendFailed(failure: store.RuntimeSendFailure): void {
      writeRuntimeLogs(store.recordSendFailed(id, { ...failure, reason: cleanReason(failure.reason) }));
      // The view is a guess now. After a conflict with a runtime that was shutting down no turn will end to correct it.
      if (failure.kind === 'busy_conflict') setTimeout(() => void refreshRuntimeView(id), BUSY_RECHECK_MS);
      else if (store.getRuntimeView(id).activeTurnId) void refreshRuntimeView(id);
    },
    markStopRequested: (turnId: string) => writeRuntimeLogs(store.recordStopRequested(id, turnId)),
    markStopAcknowledged: (turnId: string, runtime: ConversationRuntimeState) =>
      writeRuntimeLogs(store.recordStopAcknowledged(id, turnId, runtime)),
    markRestartStarted: () => writeRuntimeLogs(store.recordRestartStarted(id)),
    markRestartSucceeded: (runtime: ConversationRuntimeState) =>
      writeRuntimeLogs(store.recordRestartSucceeded(id, runtime)),
    markRestartFailed: (runtime: ConversationRuntimeState | null, reason: string) =>
      writeRuntimeLogs(store.recordRestartFailed(id, runtime, cleanReason(reason))),
    resetLocalGate: (reason: string) => writeRuntimeLogs(store.resetRuntimeLocalGate(id, cleanReason(reason))),
  };
}

/** Hydrates the view and follows the conversation's events until the returned function is called. */
export function followRuntime(id: string): () => void {
  const following = new AbortController();
  const refresh = () => void refreshRuntimeView(id, following.signal);
  writeRuntimeLogs(store.beginRuntimeHydrate(id));
  refresh();
  const subscriptions = [
    ipcBridge.realtime.reconnected.on(refresh),
    ipcBridge.conversation.turnCompleted.on(({ session_id, turn_id, runtime }) => {
      if (session_id !== id) return;
      writeRuntimeLogs(store.applyTurnCompleted(id, turn_id, runtime));
      // The turn shown as running is another one, whose end may have been missed.
      if (store.getRuntimeView(id).isProcessing) refresh();
    }),
    // While it waits for the person, an agent takes no messages, not even in mid-turn.
    ipcBridge.conversation.responseStream.on(({ conversation_id, type }) => {
      if (conversation_id === id && CONFIRMATION_STREAM_TYPES.has(type)) refresh();
    }),
    ipcBridge.conversation.confirmation.remove.on(({ conversation_id }) => {
      if (conversation_id === id) refresh();
    }),
    ipcBridge.conversation.listChanged.on(({ conversation_id, action }) => {
      if (conversation_id === id && action === 'deleted') writeRuntimeLogs(store.dropRuntimeView(id));
    }),
  ];
  return () => {
    following.abort();
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}

/** Reads the runtime block. Never fails: a view that cannot be read counts as hydrated, so its gate opens. */
export async function refreshRuntimeView(id: string, signal?: AbortSignal): Promise<void> {
  const turnBefore = store.getRuntimeView(id).activeTurnId;
  readCount += 1;
  const read = readCount;
  try {
    const runtime = (await getConversationOrNull(id))?.runtime ?? null;
    if (signal?.aborted || read < (answeredReads.get(id) ?? 0)) return;
    answeredReads.set(id, read);
    const turnNow = store.getRuntimeView(id).activeTurnId;
    // A send was accepted meanwhile, and this answer may be older than its turn.
    if (turnNow && turnNow !== turnBefore && turnNow !== runtime?.turn_id) return await refreshRuntimeView(id, signal);
    writeRuntimeLogs(store.hydrateRuntimeView(id, runtime));
    if (!runtime) return;
    reconcileGeneratingFromRuntime(id, runtime.is_processing, runtime.turn_id);
    markRuntimePendingConfirmations(id, store.getRuntimeView(id).pendingConfirmations);
  } catch (error) {
    if (!signal?.aborted) writeRuntimeLogs(store.failRuntimeHydrate(id, cleanReason(errorMessage(error))));
  }
}

export function writeRuntimeLogs(logs: readonly store.RuntimeViewLogEntry[]): void {
  for (const { level, event, data } of logs) writeHostLog({ level, tag: RUNTIME_VIEW_LOG_TAG, message: event, data });
}

export function logStreamTerminalObserved(
  conversation_id: string,
  turn_id: string | undefined,
  platform: 'acp' | 'kestrix',
  stream_type: string,
): void {
  const data = { conversation_id, turn_id, platform, stream_type };
  writeRuntimeLogs([{ level: 'info', event: 'stream_terminal_observed', data }]);
}

function cleanReason(reason: string): string {
  return reason.trim().slice(0, REASON_MAX_LENGTH) || 'unknown';
}

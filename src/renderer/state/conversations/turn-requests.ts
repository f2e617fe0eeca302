import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { SendMessageRequest } from '../../../common/records/conversation.ts';
import { redactSecrets } from '../../../common/redact-error.ts';
import { askAgain } from '../../base/transport/ask-again.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { generateId } from '../../base/values/id.ts';
import { classifyConversationBusyError } from '../failures/read.ts';
import { createRuntimeGate } from './runtime-gate.ts';
import { getRuntimeView } from './runtime-view.ts';

/**
 * Resolves when the backend took the message, and keeps the runtime view in step. A failure is logged with
 * `failureReason`, or without one with the error's own words.
 */
export async function postMessage(request: SendMessageRequest, failureReason?: string): Promise<void> {
  const gate = createRuntimeGate(request.conversation_id);
  const named = { ...request, msg_id: request.msg_id ?? generateId(36) };
  gate.markSendStarted();
  try {
    const { turn_id, runtime, msg_id } = await askAgain(() => ipcBridge.conversation.sendMessage.invoke(named));
    gate.markSendAccepted(turn_id, runtime, msg_id);
  } catch (error) {
    const reason = failureReason ?? redactSecrets(getErrorMessage(error));
    const busy = classifyConversationBusyError(error);
    gate.markSendFailed(
      busy
        ? { kind: 'busy_conflict', reason, busyKind: busy.kind, status: busy.status, code: busy.code }
        : { kind: 'ordinary', reason },
    );
    throw error;
  }
}

/** For a message whose answer did not come. Also false when the backend can't be asked. */
export function hasArrived(conversation_id: string, message_id: string): Promise<boolean> {
  return ipcBridge.database.getConversationMessage.invoke({ conversation_id, message_id }).then(
    () => true,
    () => false,
  );
}

/** Asks the backend to end the turn that runs, when one does. */
export async function stopActiveTurn(conversation_id: string): Promise<void> {
  const turn_id = getRuntimeView(conversation_id).activeTurnId;
  if (!turn_id) return;
  const gate = createRuntimeGate(conversation_id);
  gate.markStopRequested(turn_id);
  try {
    const { runtime } = await ipcBridge.conversation.stop.invoke({ conversation_id, turn_id });
    gate.markStopAcknowledged(turn_id, runtime);
  } catch (error) {
    gate.resetLocalGate('stop_failed');
    throw error;
  }
}

import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import { RUNTIME_UNAVAILABLE_WORDS, TURN_RUNNING_WORDS } from '../../../common/busy-refusals.ts';

export interface ConversationBusyError {
  kind: 'active_turn' | 'runtime_unavailable';
  status: number;
  code: string;
  backendMessage: string;
}

/** Tells a refusal that will pass by itself from every other failure of a send. */
export function classifyConversationBusyError(error: unknown): ConversationBusyError | undefined {
  if (!isBackendHttpError(error) || error.status !== 409 || error.code !== 'CONFLICT') return undefined;
  const { status, code, backendMessage } = error;
  if (TURN_RUNNING_WORDS.test(backendMessage)) {
    return { kind: 'active_turn', status, code, backendMessage };
  }
  if (RUNTIME_UNAVAILABLE_WORDS.test(backendMessage)) {
    return { kind: 'runtime_unavailable', status, code, backendMessage };
  }
  return undefined;
}

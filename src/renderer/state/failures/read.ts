import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import { RUNTIME_UNAVAILABLE_WORDS, TURN_RUNNING_WORDS } from '../../../common/busy-refusals.ts';
import { isRecord, parseJson } from '../../../common/values.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';

export interface ErrorPayload {
  /** Empty when there is none, as is `error`. */
  code: string;
  error: string;
  details: Record<string, unknown>;
}

export type WorkspacePathErrorCode = 'WORKSPACE_PATH_UNAVAILABLE' | 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE';

const WORKSPACE_PATH_CODES = new Map<string, WorkspacePathErrorCode>([
  ['WORKSPACE_PATH_UNAVAILABLE', 'WORKSPACE_PATH_UNAVAILABLE'],
  ['WORKSPACE_PATH_CONTAINS_WHITESPACE_UNSUPPORTED', 'WORKSPACE_PATH_UNAVAILABLE'],
  ['WORKSPACE_TRAILING_WHITESPACE_UNSUPPORTED', 'WORKSPACE_PATH_UNAVAILABLE'],
  ['WORKSPACE_PATH_RUNTIME_UNAVAILABLE', 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE'],
  ['WORKSPACE_PATH_CONTAINS_WHITESPACE_RUNTIME_UNSUPPORTED', 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE'],
]);
const WHITESPACE_REFUSAL = /workspace (directory|path).*(ending in|contain).*(whitespace|spaces).*not supported/i;

export interface ConversationBusyError {
  kind: 'active_turn' | 'runtime_unavailable';
  status: number;
  code: string;
  backendMessage: string;
}

/** The backend's error body, also when it only survives inside a message. */
export function toErrorPayload(error: unknown): ErrorPayload | undefined {
  const body = isBackendHttpError(error)
    ? { code: error.code, error: error.backendMessage, details: error.details }
    : parseJson(getErrorMessage(error).replace(/^[^{]*/, ''));
  if (!isRecord(body)) return undefined;
  return {
    code: typeof body.code === 'string' ? body.code : '',
    error: typeof body.error === 'string' ? body.error : '',
    details: isRecord(body.details) ? body.details : {},
  };
}

export function getWorkspacePathErrorCode(error: unknown): WorkspacePathErrorCode | undefined {
  const payload = toErrorPayload(error);
  if (!payload) return undefined;
  const byMessage = WHITESPACE_REFUSAL.test(payload.error) ? 'WORKSPACE_PATH_UNAVAILABLE' : undefined;
  return WORKSPACE_PATH_CODES.get(payload.code) ?? byMessage;
}

export function getErrorWorkspacePath(error: unknown): string | undefined {
  const path = toErrorPayload(error)?.details.workspace_path;
  return typeof path === 'string' && path.trim() ? path : undefined;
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

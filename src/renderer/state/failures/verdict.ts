import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { RawErrorInfo, TipErrorInfo } from '../../../common/records/tip.ts';
import { redactErrorText } from '../../../common/redact-error.ts';
import { classifyConversationBusyError, getErrorWorkspacePath, getWorkspacePathErrorCode } from './read.ts';

/** Whose fault an error is, and whether trying again can help. */
export type Verdict = Omit<TipErrorInfo, 'message'>;

const PASSING_DOMAIN_CODES = [
  'MCP_HTTP_RESPONSE_READ_FAILED',
  'MCP_TOOL_REMOTE_ERROR',
  'MCP_TOOL_RESPONSE_UNEXPECTED',
  'MCP_TCP_READ_FAILED',
  'TEAM_SERVICE_UNAVAILABLE',
];
const LASTING_DOMAIN_CODES = [
  'TEAM_ASSISTANT_ID_REQUIRED',
  'TEAM_ASSISTANT_NOT_FOUND',
  'TEAM_ASSISTANT_FIELD_UNSUPPORTED',
];

const PASSING = { retryable: true, feedback_recommended: true };
export const LASTING = { retryable: false, feedback_recommended: false };
export const INTERNAL: Verdict = { code: 'KESTUI_INTERNAL_ERROR', ownership: 'kestui', ...PASSING };
export const UPSTREAM: Verdict = { code: 'UNKNOWN_UPSTREAM_ERROR', ownership: 'unknown_upstream', ...PASSING };

const DISK_REFUSALS = ['DISK_FULL', 'DISK_NOT_WRITABLE'];
const DISK: Verdict = {
  ownership: 'kestui',
  retryable: true,
  feedback_recommended: false,
  resolution: { kind: 'retry' },
};

const MAX_ERROR_MESSAGE_CHARS = 500;
const MAX_ERROR_STACK_CHARS = 1000;

export function judgeDomainCode(code = ''): Verdict | undefined {
  if (PASSING_DOMAIN_CODES.includes(code)) return { code, ownership: 'kestui', ...PASSING };
  if (LASTING_DOMAIN_CODES.includes(code)) return { code, ownership: 'kestui', ...LASTING };
  return undefined;
}

/** Whose fault it is that a message was not sent, and what may help. */
export function buildSendErrorDetail(error: unknown, message: string): TipErrorInfo {
  const verdict = judge(error) ?? { ...INTERNAL, rawError: summarizeRawError(error) };
  return { message, detail: message, ...verdict };
}

function judge(error: unknown): Verdict | undefined {
  const pathCode = getWorkspacePathErrorCode(error);
  if (pathCode) return { code: pathCode, ownership: 'kestui', workspacePath: getErrorWorkspacePath(error), ...LASTING };
  if (!isBackendHttpError(error)) return undefined;
  const known = judgeDomainCode(error.code);
  if (known) return known;
  if (/acp protocol (is )?not connected/i.test(error.backendMessage)) {
    return {
      code: 'USER_AGENT_DISCONNECTED',
      ownership: 'user_agent',
      retryable: true,
      feedback_recommended: false,
      resolution: { kind: 'reconnect_agent', target: 'agent_settings' },
    };
  }
  if (error.code === 'BAD_GATEWAY') return UPSTREAM;
  if (DISK_REFUSALS.includes(error.code)) return { ...DISK, code: `KESTUI_${error.code}` };
  const busy = classifyConversationBusyError(error);
  const resolution = busy?.kind === 'active_turn' ? ({ kind: 'wait_for_current_response' } as const) : undefined;
  return busy && { code: 'KESTUI_CONVERSATION_BUSY', ownership: 'kestui', resolution, ...LASTING };
}

function summarizeRawError(error: unknown): RawErrorInfo | undefined {
  if (isBackendHttpError(error)) {
    const { name, status, code, backendMessage } = error;
    return { name, status, code: code || undefined, message: clean(backendMessage) };
  }
  if (error instanceof Error) {
    const code = 'code' in error && typeof error.code === 'string' && error.code ? error.code : undefined;
    return { name: error.name, message: clean(error.message), code, stack: clean(error.stack, MAX_ERROR_STACK_CHARS) };
  }
  const message = clean(String(error ?? ''));
  return message === undefined ? undefined : { message };
}

/** Redacted first: a secret that was cut in two would no longer be recognised. */
function clean(text: string | undefined, limit = MAX_ERROR_MESSAGE_CHARS): string | undefined {
  if (!text) return undefined;
  const redacted = redactErrorText(text);
  return redacted.length > limit ? `${redacted.slice(0, limit - 1)}…` : redacted;
}

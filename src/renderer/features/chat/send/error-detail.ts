/*
 * Sorts the error of a failed send into a verdict with a code, an owner and advice, and wraps it
 * with the message the person reads. `judge` tries the known causes from the most specific down.
 * When none fits, the INTERNAL verdict is used, and that fallback alone carries a summary of the
 * raw error. Its free texts go through `clean`, which redacts and shortens them.
 */
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import type { RawErrorInfo, TipErrorInfo } from '../../../../common/records/tip.ts';
import { redactErrorText } from '../../../../common/redact-error.ts';
import { classifyConversationBusyError } from '../../../state/conversations/busy-error.ts';
import { getErrorWorkspacePath, getWorkspacePathErrorCode } from '../../../state/conversations/error-payload.ts';
import { INTERNAL, judgeDomainCode, LASTING, UPSTREAM, type Verdict } from '../../../state/messages/error-verdicts.ts';

const MAX_ERROR_MESSAGE_CHARS = 500;
const MAX_ERROR_STACK_CHARS = 1000;

/** Whose fault it is that a message was not sent, and what may help. */
export function buildSendErrorDetail(error: unknown, message: string): TipErrorInfo {
  const verdict = judge(error) ?? { ...INTERNAL, rawError: summarizeRawError(error) };
  return { message, detail: message, ...verdict };
}

/**
 * Order decides here. A workspace path code is looked for in whatever was thrown, while the later
 * checks read fields of a backend HTTP error and so come after the guard. Undefined means no cause
 * was recognised.
 */
function judge(error: unknown): Verdict | undefined {
  const pathCode = getWorkspacePathErrorCode(error);
  if (pathCode) return { code: pathCode, ownership: 'kestui', workspacePath: getErrorWorkspacePath(error), ...LASTING };
  if (!isBackendHttpError(error)) return undefined;
  const known = judgeDomainCode(error.code);
  if (known) return known;
  // Matches the wording with or without "is", in either case, and is reached when the domain code
  // gave no verdict.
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
    // A numeric or empty `code` is left out.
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
  // The ellipsis counts towards the limit: 600 characters become 499 plus "…", exactly 500.
  return redacted.length > limit ? `${redacted.slice(0, limit - 1)}…` : redacted;
}

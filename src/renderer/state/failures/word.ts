import type { TFunction } from 'i18next';
import type { TipsMessageContent } from '../../../common/records/tip.ts';
import { redactSecrets } from '../../../common/redact-error.ts';
import { hasErrorCode } from '../../../common/values.ts';
import { getErrorMessage, isConnectionFailure, isTooLargeForProxy } from '../../base/values/error-message.ts';
import { getErrorWorkspacePath, getWorkspacePathErrorCode, toErrorPayload } from './read.ts';
import { buildSendErrorDetail } from './verdict.ts';

type Translate = (key: string, placeholders: Record<string, unknown>) => string;

/** The first that matches decides. */
const MANAGED_FAILURES = [
  { kind: 'budget', pattern: /task_budget_(authorization_required|unavailable|exhausted)/i },
  { kind: 'model', pattern: /model_unavailable|managed codex.*(model|responses)|ORVEL_CODEX_MODEL/i },
  { kind: 'runtime', pattern: /ORVEL_CODEX_|managed codex.*(unavailable|disabled|bundle|binary)/i },
];

const TEAM_ASSISTANT_CODES = [
  'TEAM_ASSISTANT_ID_REQUIRED',
  'TEAM_ASSISTANT_NOT_FOUND',
  'TEAM_ASSISTANT_FIELD_UNSUPPORTED',
];

const PATH_TEXTS = 'conversation.agentError.codes.WORKSPACE_PATH_RUNTIME_UNAVAILABLE';

const SIGN_IN_FAILURE = /\[ACP-AUTH-|authentication failed|认证失败/;
const LONG_TOAST_SECONDS = 6;

/** The code of a refusal by the account, before anything was sent. Its message is a sentence for the person. */
export const ADMISSION_REFUSED = 'ADMISSION_REFUSED';

export type FailureNotice =
  { kind: 'toast'; text: string; duration?: number } | { kind: 'row'; tip: TipsMessageContent };

/** The text for a failure of the account's managed runtime; nothing for any other failure. */
export function formatManagedRuntimeError(error: unknown, translate: Translate): string | undefined {
  const payload = toErrorPayload(error);
  const text = [payload?.code, payload?.error, getErrorMessage(error)].filter(Boolean).join('\n');
  const failure = MANAGED_FAILURES.find(({ pattern }) => pattern.test(text));
  return failure && translate(`conversation.managedError.${failure.kind}.body`, {});
}

/**
 * Why a conversation or a team could not be created, in the person's language where the reason is known. An assistant
 * that is gone is named as it was `chosen`.
 */
export function formatConversationCreateError(
  error: unknown,
  translate: Translate,
  chosen: readonly { id: string; name: string }[] = [],
): string {
  const managed = formatManagedRuntimeError(error, translate);
  if (managed) return managed;

  const payload = toErrorPayload(error);
  const defaultValue = payload?.error || getErrorMessage(error) || translate('conversation.createFailed', {});
  const workspacePath = getErrorWorkspacePath(error);
  if (workspacePath && getWorkspacePathErrorCode(error) === 'WORKSPACE_PATH_UNAVAILABLE') {
    return translate('conversation.createError.pathVariants.WORKSPACE_PATH_UNAVAILABLE', {
      workspacePath,
      defaultValue,
    });
  }
  if (!payload || !TEAM_ASSISTANT_CODES.includes(payload.code)) return defaultValue;
  return translate(`conversation.createError.codes.${payload.code}`, {
    assistantId: chosen.find(({ id }) => id === payload.details.assistant_id)?.name ?? payload.details.assistant_id,
    field: payload.details.field || 'backend',
    defaultValue,
  });
}

/** Why an agent did not start or take a message, fit to be shown and logged. */
export function getAgentErrorMessage(error: unknown, translate: Translate): string {
  if (isConnectionFailure(error)) return getErrorMessage(error);
  const managed = formatManagedRuntimeError(error, translate);
  if (managed) return managed;
  if (hasErrorCode(error, 'CONVERSATION_ARCHIVED')) {
    return translate('conversation.restoreFirst', { place: translate('settings.archived.navLabel', {}) });
  }
  if (getWorkspacePathErrorCode(error) === 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE') {
    const workspacePath = getErrorWorkspacePath(error);
    return translate(`${PATH_TEXTS}.${workspacePath ? 'bodyWithPath' : 'body'}`, { workspacePath });
  }
  return redactSecrets(toErrorPayload(error)?.error || getErrorMessage(error)) || translate('common.unknownError', {});
}

/** How the person learns that a message was not sent. */
export function describeSendFailure(
  error: unknown,
  { type, backend }: { type: 'acp' | 'kestrix'; backend: string },
  t: TFunction,
): FailureNotice {
  // The sign-in page comes next, and a row would still stand in the chat after it.
  if (hasErrorCode(error, 'UNAUTHORIZED')) return { kind: 'toast', text: t('settings.commerce.sessionExpired') };
  const text = getAgentErrorMessage(error, t);
  const hasNotArrived = isConnectionFailure(error) || isTooLargeForProxy(error);
  if (hasNotArrived || hasErrorCode(error, 'CONVERSATION_ARCHIVED', ADMISSION_REFUSED)) {
    return { kind: 'toast', text, duration: LONG_TOAST_SECONDS };
  }
  if (type === 'kestrix') return { kind: 'toast', text };
  if (SIGN_IN_FAILURE.test(text)) {
    return { kind: 'row', tip: { type: 'error', content: t('acp.auth.failed', { backend, error: text }) } };
  }
  return { kind: 'row', tip: { type: 'error', content: text, error: buildSendErrorDetail(error, text) } };
}

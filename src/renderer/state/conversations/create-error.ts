import { getErrorMessage } from '../../base/values/error-message.ts';
import { getErrorWorkspacePath, getWorkspacePathErrorCode, toErrorPayload } from './error-payload.ts';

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

/** The text for a failure of the account's managed runtime; nothing for any other failure. */
export function formatManagedRuntimeError(error: unknown, translate: Translate): string | undefined {
  const payload = toErrorPayload(error);
  const text = [payload?.code, payload?.error, getErrorMessage(error)].filter(Boolean).join('\n');
  const failure = MANAGED_FAILURES.find(({ pattern }) => pattern.test(text));
  return failure && translate(`conversation.managedError.${failure.kind}.body`, {});
}

/** Why a conversation or a team could not be created, in the person's language where the reason is known. */
export function formatConversationCreateError(error: unknown, translate: Translate): string {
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
    assistantId: payload.details.assistant_id,
    field: payload.details.field || 'backend',
    defaultValue,
  });
}

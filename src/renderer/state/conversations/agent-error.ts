import { redactSecrets } from '../../../common/redact-error.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { formatManagedRuntimeError } from './create-error.ts';
import { getErrorWorkspacePath, getWorkspacePathErrorCode, toErrorPayload } from './error-payload.ts';

type Translate = Parameters<typeof formatManagedRuntimeError>[1];

const PATH_TEXTS = 'conversation.agentError.codes.WORKSPACE_PATH_RUNTIME_UNAVAILABLE';

/** Why an agent did not start or take a message, fit to be shown and logged. */
export function getAgentErrorMessage(error: unknown, translate: Translate): string {
  const managed = formatManagedRuntimeError(error, translate);
  if (managed) return managed;
  if (getWorkspacePathErrorCode(error) === 'WORKSPACE_PATH_RUNTIME_UNAVAILABLE') {
    const workspacePath = getErrorWorkspacePath(error);
    return translate(`${PATH_TEXTS}.${workspacePath ? 'bodyWithPath' : 'body'}`, { workspacePath });
  }
  return redactSecrets(toErrorPayload(error)?.error || getErrorMessage(error)) || translate('common.unknownError', {});
}

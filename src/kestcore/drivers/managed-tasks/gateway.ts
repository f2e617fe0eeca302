/*
 * Sends authorized JSON requests to the account's gateway and turns refusals and network errors
 * into failures that carry a code.
 */
import type { GatewayAccess } from '../../../common/managed-account.ts';
import { isRecord } from '../../../common/values.ts';
import { AgentFailure } from '../../base/acp/service.ts';

export type CallGateway = ReturnType<typeof connectGateway>;

/** The host's model gateway. A refusal becomes an error card, which windows choose by the code in its text. */
export function connectGateway(access: GatewayAccess | undefined) {
  return async <Answer>(method: 'POST' | 'DELETE', path: string, body?: unknown): Promise<Answer> => {
    // Checked at each call and not on connecting, so that a caller can be set up without access.
    if (!access) throw managedFailure('account_session_expired');
    const headers = { authorization: `Bearer ${access.apiKey}` };
    const response = await fetch(access.baseURL + path, { method, headers, body: JSON.stringify(body) }).catch(() => {
      throw managedFailure('task_authorization_unavailable');
    });
    // Read before the status is looked at, because a refusal carries its code in the body too.
    const answer = JSON.parse(await response.text());
    if (response.ok) return answer;
    throw managedFailure(isRecord(answer?.error) ? String(answer.error.message) : 'task_authorization_unavailable');
  };
}

export function managedFailure(code: string): AgentFailure {
  return new AgentFailure({ code: 'USER_LLM_PROVIDER_GATEWAY_ERROR', message: code, ownership: 'user_llm_provider' });
}

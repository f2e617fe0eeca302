import {
  IS_WORKING_METHOD,
  type ModelAccess,
  type ProviderFailure,
  readProviderFailure,
  sessionMeta,
} from '../../../base/acp/kestrix-contract.ts';
import { type AgentConnection, AgentFailure, isAgentRefusal } from '../../../base/acp/service.ts';
import { withinTime } from '../../../base/waiting.ts';
import { KESTRIX_AGENT_ID } from '../../../data/agents/service.ts';
import type { LaunchableConversation } from '../../../data/conversations/service.ts';
import type { ProviderService } from '../../../data/providers/service.ts';

const ANSWER_LIMIT_MS = 2_000;

export function usesKestrix({ launch }: LaunchableConversation): boolean {
  return launch.agentId === KESTRIX_AGENT_ID;
}

/** What the engine needs to open or fork a session; nothing for other agents. A session may lack a model. */
export function engineSessionMeta(
  providers: ProviderService,
  launchable: LaunchableConversation,
  throughTurnId?: string,
) {
  if (!usesKestrix(launchable)) return undefined;
  const result = providers.accessTo(launchable.conversation.model ?? undefined);
  return sessionMeta({ model: result.kind === 'ready' ? result.access : undefined, throughTurnId });
}

/** Only the engine knows whose commands still run in its process. A silent engine has none to wait for. */
export async function isEngineWorking({ agent }: AgentConnection, sessionId: string): Promise<boolean> {
  const asking = agent.request<{ isWorking: boolean }>(IS_WORKING_METHOD, { sessionId });
  const answer = await withinTime(asking, ANSWER_LIMIT_MS, () => new Error('No answer')).catch(() => undefined);
  return answer?.isWorking === true;
}

export function requireModelAccess(providers: ProviderService, { conversation }: LaunchableConversation): ModelAccess {
  const result = providers.accessTo(conversation.model ?? undefined);
  if (result.kind === 'unusable') throw toAgentFailure(result.failure);
  return result.access;
}

/** The provider's failure where the engine's answer holds one, else the error itself. */
export function preferProviderFailure(error: unknown): unknown {
  const failure = isAgentRefusal(error) ? readProviderFailure(error.data) : undefined;
  return failure ? toAgentFailure(failure) : error;
}

function toAgentFailure(failure: ProviderFailure): AgentFailure {
  return new AgentFailure({ ...failure, ownership: 'user_llm_provider', feedback_recommended: false });
}

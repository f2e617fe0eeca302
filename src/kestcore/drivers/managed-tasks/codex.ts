import { createHmac } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import type { SessionUpdate } from '@agentclientprotocol/sdk/unstable';
import type { GatewayAccess } from '../../../common/managed-account.ts';
import type { AgentLaunch } from '../../base/acp/service.ts';

const KEY_VARIABLE = 'ORVEL_GATEWAY_KEY';
const UNKNOWN_MODEL_WARNING = /^Model metadata for `[^`]+` not found\. Defaulting to fallback metadata;[^.]*\.$/;

interface ManagedCodex {
  gateway: GatewayAccess;
  conversationId: string;
  model: string;
  /** Codex keeps its settings and sessions here, apart from the person's own Codex and from other accounts. */
  home: string;
}

/** Points Codex at the gateway, with a key that opens nothing but its own conversation's budget. */
export function launchOnGateway(launch: AgentLaunch, { gateway, conversationId, model, home }: ManagedCodex) {
  mkdirSync(home, { recursive: true, mode: 0o700 });
  const key = `${conversationId}.${createHmac('sha256', gateway.apiKey).update(conversationId).digest('hex')}`;
  const settings = {
    model,
    model_provider: 'orvel',
    'model_providers.orvel.name': 'Orvel Rure',
    'model_providers.orvel.base_url': gateway.baseURL,
    'model_providers.orvel.env_key': KEY_VARIABLE,
    'model_providers.orvel.wire_api': 'responses',
    check_for_update_on_startup: false,
    'analytics.enabled': false,
  };
  const args = Object.entries(settings).flatMap(([name, value]) => ['-c', `${name}=${JSON.stringify(value)}`]);
  return { ...launch, args: [...launch.args, ...args], env: { ...launch.env, CODEX_HOME: home, [KEY_VARIABLE]: key } };
}

/** Codex knows no account's models by name, and would begin every answer by saying so. */
export function isUnknownModelWarning(update: SessionUpdate): boolean {
  if (update.sessionUpdate !== 'agent_message_chunk' || update.content.type !== 'text') return false;
  return UNKNOWN_MODEL_WARNING.test(update.content.text);
}

/*
 * Describes the backend's calls for agents as typed values, in three groups: managed and custom
 * agents, the openclaw runtime, and remote agents. A call joins a method to an address, which is
 * fixed or built from the parameters, and may take a function that makes the body from those same
 * parameters. Where several calls concern the same thing, they share one path builder, so reading,
 * changing and deleting it cannot come to differ in their address.
 */
import { httpDelete, httpGet, httpPatch, httpPost, httpPut, noBody, withoutId } from '../backend-client/descriptors.ts';
import { path } from '../backend-client/path.ts';
import type {
  AgentConnectionTest,
  AgentOverrides,
  CustomAgentDraft,
  ManagedAgent,
  RemoteAgent,
  RemoteAgentDraft,
  UnsavedAgent,
} from '../records/agent.ts';
import type { ConfigOptionAnswer } from '../records/config-option.ts';
import type { ModelHealth } from '../records/provider.ts';
import { conversation } from './conversation.ts';
import { backendEvent } from './emitters.ts';
import type { ById } from './params.ts';

/**
 * Passed on as they are, so a message takes the same way whichever of the two conversation groups
 * sends it.
 */
const { sendMessage, responseStream } = conversation;

const overridesPath = ({ id }: ById) => path`/api/agents/${id}/overrides`;
const customPath = ({ id }: ById) => path`/api/agents/custom/${id}`;
const remotePath = ({ id }: ById) => path`/api/remote-agents/${id}`;

/**
 * A value that stands in the path need not be sent again: `setConfigOption` puts both of its ids
 * into the address and only `{ value }` into the body.
 */
export const acpConversation = {
  sendMessage,
  responseStream,
  getManagedAgents: httpGet<ManagedAgent[]>('/api/agents/management'),
  getAgentOverrides: httpGet<AgentOverrides, ById>(overridesPath),
  setAgentOverrides: httpPut<unknown, ById<AgentOverrides>>(overridesPath, withoutId),
  /** Agents came, went, were found elsewhere or changed. */
  agentsChanged: backendEvent('agents.changed'),
  refreshCustomAgents: httpPost<unknown>('/api/agents/refresh'),
  testCustomAgent: httpPost<AgentConnectionTest, UnsavedAgent>('/api/agents/custom/try-connect'),
  createCustomAgent: httpPost<ManagedAgent, CustomAgentDraft>('/api/agents/custom'),
  updateCustomAgent: httpPut<ManagedAgent, ById<Partial<CustomAgentDraft>>>(customPath, withoutId),
  deleteCustomAgent: httpDelete<void, ById>(customPath),
  setAgentEnabled: httpPatch<unknown, ById<{ enabled: boolean }>>(
    ({ id }) => path`/api/agents/${id}/enabled`,
    withoutId,
  ),
  checkManagedAgentHealthById: httpPost<AgentConnectionTest, ById>(
    ({ id }) => path`/api/agents/${id}/health-check`,
    noBody,
  ),
  checkProviderHealth: httpPost<ModelHealth, { provider_id: string; model: string }>(
    '/api/agents/provider-health-check',
  ),
  /** For a message that somebody is still writing. */
  prepareEngine: httpPost<unknown>('/api/agents/kestrix/prepare'),
  setConfigOption: httpPut<ConfigOptionAnswer, { conversation_id: string; option_id: string; value: string }>(
    ({ conversation_id, option_id }) => path`/api/conversations/${conversation_id}/config-options/${option_id}`,
    ({ value }) => ({ value }),
  ),
};

/**
 * Only the runtime call is its own. Its answer is `unknown`, so a caller has to check the shape
 * before reading from it.
 */
export const openclawConversation = {
  sendMessage,
  responseStream,
  getRuntime: httpGet<unknown, { conversation_id: string }>(
    ({ conversation_id }) => path`/api/conversations/${conversation_id}/openclaw/runtime`,
  ),
};

/**
 * `update` keeps the changes apart from the id and sends the inner object alone: `{ id: 'a',
 * updates: { name: 'b' } }` puts `{ name: 'b' }` to the address of `a`. `handshake` appends to the
 * finished path, so the id still enters it through `remotePath`.
 */
export const remoteAgent = {
  list: httpGet<RemoteAgent[]>('/api/remote-agents'),
  get: httpGet<RemoteAgent, ById>(remotePath),
  create: httpPost<RemoteAgent, RemoteAgentDraft>('/api/remote-agents'),
  update: httpPut<unknown, ById<{ updates: Partial<RemoteAgentDraft> }>>(remotePath, ({ updates }) => updates),
  delete: httpDelete<unknown, ById>(remotePath),
  testConnection: httpPost<AgentConnectionTest, Partial<RemoteAgentDraft>>('/api/remote-agents/test-connection'),
  handshake: httpPost<unknown, ById>((params) => `${remotePath(params)}/handshake`),
};

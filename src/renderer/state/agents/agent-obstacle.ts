/*
 * Turns the status of an assistant's agent into a text for the user. The hook looks the agent up
 * among the managed ones, lets `findAgentObstacle` pick a key and translates it with the agent's
 * name.
 */
import { useTranslation } from 'react-i18next';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import { useManagedAgents } from './agent-runtime-catalog.ts';

/** The key of the text that says why the agent of an assistant does not answer. */
export function findAgentObstacle(
  { agent_status }: Pick<Assistant, 'agent_status'>,
  agent: Pick<ManagedAgent, 'last_failure'> | undefined,
): string | undefined {
  if (agent_status === 'missing') return 'settings.assistantAgentMissing';
  // The last failure is looked at only while offline, so an old `auth_required` does not show once
  // the agent is back.
  if (agent_status !== 'offline') return undefined;
  const needsSignIn = agent?.last_failure?.code === 'auth_required';
  return needsSignIn ? 'settings.agentManagement.testConnectionAuth' : 'settings.assistantAgentUnavailable';
}

export function useAgentObstacle(assistant: Assistant | undefined): string | undefined {
  const { t } = useTranslation();
  const agent = useManagedAgents().find(({ id }) => id === assistant?.agent_id);
  const textKey = assistant && findAgentObstacle(assistant, agent);
  return textKey && t(textKey, { name: agent?.name });
}

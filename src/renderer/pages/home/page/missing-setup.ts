import type { ManagedAgent } from '../../../../common/records/agent.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { ADD_MODEL_PATH, AGENT_SETTINGS_PATH } from '../../../base/navigation/navigation.ts';
import { findAgentObstacle } from '../../../state/agents/agent-obstacle.ts';
import { isKestrixAssistant } from '../../../state/agents/assistant-identity.ts';

export interface MissingSetup {
  textKey: string;
  actionKey: string;
  path: string;
}

/** What keeps a conversation with this assistant from working, and where it is put right. */
export function findMissingSetup(
  assistant: Pick<Assistant, 'agent' | 'agent_status'> | undefined,
  agent: Pick<ManagedAgent, 'last_failure'> | undefined,
  { lacksModel, hasDisabled }: { lacksModel: boolean; hasDisabled: boolean },
): MissingSetup | undefined {
  const inAgents = (textKey: string) => ({ textKey, actionKey: 'common.goToSettings', path: AGENT_SETTINGS_PATH });
  if (!assistant && hasDisabled) {
    return { textKey: 'settings.myAssistantsEmpty', actionKey: 'settings.assistants', path: '/assistants' };
  }
  if (!assistant) return inAgents('conversation.noAgentsAvailable');
  const obstacle = findAgentObstacle(assistant, agent);
  if (obstacle) return inAgents(obstacle);
  if (!lacksModel || !isKestrixAssistant(assistant)) return undefined;
  return { textKey: 'conversation.noModelConfigured', actionKey: 'settings.addModel', path: ADD_MODEL_PATH };
}

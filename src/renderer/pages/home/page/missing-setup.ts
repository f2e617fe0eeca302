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
  lacksModel: boolean,
): MissingSetup | undefined {
  // There are always official ones, so all are switched off.
  if (!assistant) {
    return { textKey: 'settings.myAssistantsEmpty', actionKey: 'settings.assistants', path: '/assistants' };
  }
  const obstacle = findAgentObstacle(assistant, agent);
  if (obstacle) return { textKey: obstacle, actionKey: 'common.goToSettings', path: AGENT_SETTINGS_PATH };
  if (!lacksModel || !isKestrixAssistant(assistant)) return undefined;
  return { textKey: 'conversation.noModelConfigured', actionKey: 'settings.addModel', path: ADD_MODEL_PATH };
}

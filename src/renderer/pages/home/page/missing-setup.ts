import type { ManagedAgent } from '../../../../common/records/agent.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { ADD_MODEL_PATH, AGENT_SETTINGS_PATH } from '../../../base/navigation/navigation.ts';
import { findAgentObstacle } from '../../../state/agents/agent-obstacle.ts';
import { isKestrixAssistant } from '../../../state/agents/assistant-identity.ts';

export interface MissingSetup {
  textKey: string;
  /** Absent when it is put right on the page itself. */
  action?: { textKey: string; path: string };
}

/** What keeps a conversation with this assistant from working, and where it is put right. */
export function findMissingSetup(
  assistant: Pick<Assistant, 'agent' | 'agent_status'> | undefined,
  agent: Pick<ManagedAgent, 'last_failure'> | undefined,
  { lacksModel, hasOthers }: { lacksModel: boolean; hasOthers: boolean },
): MissingSetup | undefined {
  if (!assistant && hasOthers) return { textKey: 'conversation.agentError.codes.TEAM_ASSISTANT_NOT_FOUND.title' };
  // There are always official assistants, so all are switched off.
  if (!assistant) {
    return {
      textKey: 'settings.myAssistantsEmpty',
      action: { textKey: 'settings.assistants', path: '/assistants' },
    };
  }
  const obstacle = findAgentObstacle(assistant, agent);
  if (obstacle) return { textKey: obstacle, action: { textKey: 'common.goToSettings', path: AGENT_SETTINGS_PATH } };
  if (!lacksModel || !isKestrixAssistant(assistant)) return undefined;
  return {
    textKey: 'conversation.noModelConfigured',
    action: { textKey: 'settings.addModel', path: ADD_MODEL_PATH },
  };
}

import { createContext, use } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { toastFailure } from '../../base/forms/feedback.ts';
import { trackChoice } from './choices-under-way.ts';
import type { ConfigOptionsPort } from './config-options.ts';

/** Tells the chats on a team's page to reach their agents through the team. */
export interface TeamConfig {
  leaderConversationId: string;
  /** Hands the leader's permission mode on to all members. */
  propagateMode(mode: string): void;
  configOptionsPort: ConfigOptionsPort;
}

export const TeamConfigProvider = createContext<TeamConfig | null>(null);

/** Null outside a team. */
export const useTeamConfig = () => use(TeamConfigProvider);

/** `startingIds`: the conversations whose agents are being started. */
export function createTeamConfig(
  team_id: string,
  leaderConversationId: string,
  startingIds: readonly string[],
): TeamConfig {
  const { team } = ipcBridge;
  return {
    leaderConversationId,
    propagateMode(session_mode) {
      // The leader's own change stands, and each member's pill shows what holds there.
      trackChoice(leaderConversationId, team.setSessionMode.invoke({ team_id, session_mode })).catch(
        toastFailure('agent.config.failed'),
      );
    },
    configOptionsPort: {
      load: async (conversation_id) =>
        (await team.getConfigOptions.invoke({ team_id, conversation_id })).config_options,
      setConfigOption: (conversation_id, option_id, value) =>
        team.setConfigOption.invoke({ team_id, conversation_id, option_id, value }),
      isConfigOptionBlocked: (id, _optionId, category) =>
        startingIds.includes(id) || (id === leaderConversationId && category === 'mode' && startingIds.length > 0),
    },
  };
}

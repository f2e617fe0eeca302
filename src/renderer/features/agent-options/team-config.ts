import { createContext, use } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ConfigOptionsPort } from './config-options.ts';

/** Tells the chats on a team's page to reach their agents through the team. */
export interface TeamConfig {
  leaderConversationId: string;
  /** Hands the leader's permission mode on to all members. */
  propagateMode(mode: string): Promise<unknown>;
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
    propagateMode: (session_mode) => team.setSessionMode.invoke({ team_id, session_mode }),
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

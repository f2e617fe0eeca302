import type { ManagedAgent } from '../../../common/records/agent.ts';

/** How to start an agent's process. */
export interface AgentLaunch {
  /** An absolute path. */
  command: string;
  args: string[];
  /** To lay over the backend's own environment. The values are secrets. */
  env: Record<string, string>;
}

/** What a live session told about its agent, in the form the windows read. A field left out keeps its old value. */
export type AgentReport = Partial<Pick<ManagedAgent, 'config_options' | 'available_commands'>> & {
  prompt_capability?: { image: boolean; audio: boolean };
  fork_capability?: { at_turn: boolean };
};

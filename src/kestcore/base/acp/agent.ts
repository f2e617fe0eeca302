import type { ManagedAgent } from '../../../common/records/agent.ts';

/** How to start an agent's process. */
export interface AgentLaunch {
  /** An absolute path. */
  command: string;
  args: string[];
  /** To lay over the backend's own environment. The values are secrets. */
  env: Record<string, string>;
  traits?: AgentTraits;
  /** The command does not speak the protocol itself, but through this one of our adapters. */
  adapter?: AgentAdapter;
}

export interface AgentAdapter {
  id: 'claude-agent-acp' | 'codex-acp';
  /** Names the agent's program to the adapter. */
  programVariable: string;
}

/** What we know of an agent's program that the protocol does not tell. */
export interface AgentTraits {
  signInHint?: string;
  /** The version that `npm run test:agents` talks to. */
  verifiedVersion?: string;
  /** Settings that it gets unless the user has given it others. */
  variables?: Record<string, string>;
  /** Those that depend on the folder in which it starts, or on what else the user has set. */
  findVariables?(cwd: string): Promise<Record<string, string>>;
  /** It does not understand our answer that a file is missing, and so could create none through us. */
  needsOwnFileAccess?: boolean;
  /** It replaces no file that was written since it has read it, whatever the user has allowed. */
  seesForeignWrites?: boolean;
  /** It drops MCP servers on standard input and output without a word, though the protocol demands them. */
  refusesStdioServers?: boolean;
  /** In a folder that it does not trust it refuses MCP servers and the freer modes. */
  trust?: {
    /** Makes it trust its folder. */
    variable: string;
    /** What it then takes from there, and partly runs. */
    taken: string[];
    /** The least free of the modes that it refuses; it has no other way to tell. */
    refusedMode: string;
    /** Where it notes, below the home folder, what the user trusts. It reads that only when it starts. */
    file: string;
  };
  /**
   * Only in a terminal does it ask whether its folder is trusted. Otherwise it runs what the folder's author put there,
   * unless its sessions are opened as `judgeFolder` says.
   */
  asksInTerminal?: 'claude' | 'codex' | 'copilot';
  /**
   * npx or its like starts it, and would run what lies in the folder where it does. It can start in any: it works in the
   * one that a session names.
   */
  isFetched?: boolean;
  /** As long as its process runs, no other one can open a session that it has had, not even a closed one. */
  keepsClosedSessions?: boolean;
  /**
   * Its names for the command that clears the context. It would go on in a new conversation under the session's old id,
   * and resume the former one later, so we open a new session instead.
   */
  clearCommands?: [string, ...string[]];
}

/** What a live session told about its agent, in the form the windows read. A field left out keeps its old value. */
export type AgentReport = Partial<Pick<ManagedAgent, 'config_options' | 'available_commands'>> & {
  prompt_capability?: { image: boolean; audio: boolean };
  fork_capability?: { at_turn: boolean };
  /** The user has been told that this version is not the verified one. */
  told_version?: string;
};

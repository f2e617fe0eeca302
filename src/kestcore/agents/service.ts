import type { ManagedAgent } from '../../common/records/agent.ts';

export const KESTRIX_AGENT_ID = 'kestrix';

/** How to start an agent's process. */
export interface AgentLaunch {
  /** An absolute path. */
  command: string;
  args: string[];
  /** To lay over the backend's own environment. The values are secrets. */
  env: Record<string, string>;
}

export type LaunchResult =
  | { kind: 'ready'; launch: AgentLaunch; signInHint?: string }
  | { kind: 'missing'; command: string }
  | { kind: 'disabled' }
  | { kind: 'unknown' };

/** What a live session told about its agent, in the form the windows read. A field left out keeps its old value. */
export type AgentReport = Partial<Pick<ManagedAgent, 'config_options' | 'available_commands'>> & {
  prompt_capability?: { image: boolean; audio: boolean };
  fork_capability?: { at_turn: boolean };
};

export interface AgentService {
  /** Kestrix, the known agents (also those with `status` "missing") and the user's own. Cheap; holds no secret. */
  list(): ManagedAgent[];
  /** A known agent's id is its backend name ("codex", "claude", "kestrix"); an own agent has backend "custom". */
  find(id: string): ManagedAgent | undefined;
  /** Looks for the command anew, so ask at every start. */
  launchOf(id: string): LaunchResult;
  /** Call when a session has started and when its options or commands change. Marks the agent "online". */
  remember(id: string, report: AgentReport): void;
  lastReportOf(id: string): AgentReport;
  /** Call when the process or its session could not be started. */
  recordFailure(id: string, failure: { needsSignIn: boolean; message: string }): void;
  /** Hears of agents that come, go, are renamed or switched. Returns the function that ends the listening. */
  onChange(listener: () => void): () => void;
}

import type { ConfigOption } from './config-option.ts';
import type { ConversationType } from './conversation.ts';

/** Texts by locale code. */
export type LocalizedText = Record<string, string>;

export type AgentSource = 'builtin' | 'internal' | 'custom' | 'extension';
export type AgentStatus = 'online' | 'offline' | 'missing' | 'unchecked';

/** Agents give the word after the slash as `name` or as `command`. */
export interface SlashCommand {
  name?: string;
  command?: string;
  description: string;
  hint?: string;
  input?: { hint?: string } | null;
}

export interface AgentModelInfo {
  current_model_id?: string | null;
  current_model_label?: string | null;
  available_models: { id: string; label: string; description?: string }[];
}

export interface AgentModeInfo {
  current_mode_id?: string | null;
  available_modes: { id: string; name: string; description?: string }[];
}

/** An agent, with what its last session reported. */
export interface ManagedAgent {
  id: string;
  name: string;
  name_i18n?: LocalizedText;
  description?: string;
  description_i18n?: LocalizedText;
  backend?: string;
  agent_type: ConversationType;
  agent_source: AgentSource;
  agent_source_info?: { binary_name?: string };
  enabled: boolean;
  status: AgentStatus;
  /** Why it is "offline". The code "auth_required" means that it only needs a sign-in. */
  last_failure?: { code: string; error: string };
  isExtension?: boolean;
  avatar?: string;
  icon?: string;
  custom_agent_id?: string;
  command?: string;
  args?: string[];
  env?: Record<string, string>;
  /** The permission mode in which it never asks. */
  yolo_id?: string;
  config_options?: ConfigOption[];
  available_models?: AgentModelInfo;
  available_modes?: AgentModeInfo;
  available_commands?: SlashCommand[];
  handshake?: { available_commands?: SlashCommand[] };
}

export interface CustomAgentDraft {
  name: string;
  command: string;
  args?: string[];
  env?: Record<string, string>;
  icon?: string;
  description?: string;
}

/** A launch to try out. With `id`, masks in `env` stand for that agent's saved values. */
export type UnsavedAgent = Pick<CustomAgentDraft, 'command' | 'args' | 'env'> & { id?: string };

export interface AgentOverrides {
  command_override?: string | null;
  env_override?: Record<string, string> | null;
}

/** The outcome of starting an agent and shaking hands with it. */
export interface AgentConnectionTest {
  success: boolean;
  /** The status of a listed agent after the test. */
  status?: AgentStatus;
  latency?: number;
  /** A key of the texts `settings.agentManagement.errorCodes`; `command` fills their placeholder. */
  code?: string;
  command?: string;
  error?: string;
}

export interface RemoteAgentDraft {
  name: string;
  avatar?: string;
  [setting: string]: unknown;
}

export interface RemoteAgent extends RemoteAgentDraft {
  id: string;
}

import type { AgentSource, AgentStatus, LocalizedText } from './agent.ts';
import type { ConversationType } from './conversation.ts';

/** "generated": one for each agent found on this machine. */
export type AssistantSource = 'builtin' | 'generated' | 'user';

export interface AssistantAgent {
  type: ConversationType;
  acp_backend?: string;
  source: AgentSource;
}

/** An assistant as the list gives it. */
export interface Assistant {
  id: string;
  source: AssistantSource;
  name: string;
  name_i18n?: LocalizedText;
  description?: string;
  description_i18n?: LocalizedText;
  /** An emoji, an address or a local image path. */
  avatar?: string;
  enabled: boolean;
  sort_order: number;
  agent_id: string;
  agent?: AssistantAgent;
  agent_status: AgentStatus;
  enabled_skills: string[];
  custom_skill_names: string[];
  prompts: string[];
  prompts_i18n?: Record<string, string[]>;
  models: string[];
  team_selectable: boolean;
  team_block_reason?: string;
}

/** "fixed" starts every conversation with `value`; "auto" with what was used last. */
export interface AssistantDefault<Value> {
  mode: 'auto' | 'fixed';
  value?: Value;
}

export interface AssistantDefaults {
  model: AssistantDefault<string>;
  permission: AssistantDefault<string>;
  thought_level?: AssistantDefault<string>;
  skills: Required<AssistantDefault<string[]>>;
  mcps: Required<AssistantDefault<string[]>>;
}

/** What was used last. Only the backend writes it. */
export interface AssistantPreferences {
  last_model_id?: string;
  /** Whose model that was, where it was one of the person's providers. Two may offer the same. */
  last_provider_id?: string;
  last_permission_value?: string;
  last_thought_level_value?: string;
  last_skill_ids?: string[];
  last_disabled_builtin_skill_ids?: string[];
  last_mcp_ids?: string[];
}

export interface AssistantDetail {
  id: string;
  source: AssistantSource;
  profile: Pick<Assistant, 'name' | 'name_i18n' | 'description' | 'description_i18n' | 'avatar'>;
  engine: Pick<Assistant, 'agent_id' | 'agent'>;
  capabilities: {
    default_skill_ids: string[];
    custom_skill_names: string[];
    default_disabled_builtin_skill_ids: string[];
  };
  prompts: { recommended: string[]; recommended_i18n?: Record<string, string[]> };
  defaults: AssistantDefaults;
  preferences: AssistantPreferences;
  rules: { content: string };
}

export interface AssistantDraft {
  name: string;
  description?: string;
  avatar?: string;
  agent_id?: string;
  enabled_skills?: string[];
  custom_skill_names?: string[];
  disabled_builtin_skills?: string[];
  recommended_prompts?: string[];
  defaults?: Partial<AssistantDefaults>;
}

export type ImportedAssistant = Omit<AssistantDraft, 'recommended_prompts' | 'defaults'> &
  Pick<Assistant, 'id' | 'name_i18n' | 'description_i18n' | 'prompts_i18n'> &
  Partial<Pick<Assistant, 'prompts' | 'models'>>;

export interface AssistantImportResult {
  imported: number;
  skipped: number;
  failed: number;
  errors: { id: string; error: string }[];
}

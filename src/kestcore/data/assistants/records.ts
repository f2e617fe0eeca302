/*
 * Shapes a catalogue entry for the API: flat for lists, grouped for the detail of one assistant.
 * The caller looks up the agent, which may be undefined, and the rules.
 */
import type { ManagedAgent } from '../../../common/records/agent.ts';
import type { Assistant, AssistantAgent, AssistantDetail } from '../../../common/records/assistant.ts';
import type { CatalogueEntry } from './catalogue.ts';

export function toListItem({ id, source, definition }: CatalogueEntry, agent: ManagedAgent | undefined): Assistant {
  // These two fields belong to the detail; naming them here takes them out of `listed`.
  const { defaults: _defaults, disabled_builtin_skills: _disabled, ...listed } = definition;
  // A disabled agent is offline whatever its own status says, and an absent one is missing.
  const agent_status = agent?.enabled === false ? 'offline' : (agent?.status ?? 'missing');
  const isUsable = agent_status === 'online' || agent_status === 'unchecked';
  return {
    ...listed,
    id,
    source,
    agent: agent && describeAgent(agent),
    agent_status,
    team_selectable: isUsable,
    team_block_reason: isUsable ? undefined : `The agent of this assistant is ${agent_status}.`,
  };
}

/**
 * The definition is the one with the user's changes in it; the preferences come from the stored
 * row, because no definition holds them.
 */
export function toDetail(entry: CatalogueEntry, agent: ManagedAgent | undefined, rules: string): AssistantDetail {
  const { name, name_i18n, description, description_i18n, avatar, ...definition } = entry.definition;
  return {
    id: entry.id,
    source: entry.source,
    profile: { name, name_i18n, description, description_i18n, avatar },
    engine: { agent_id: definition.agent_id, agent: agent && describeAgent(agent) },
    capabilities: {
      default_skill_ids: definition.enabled_skills,
      custom_skill_names: definition.custom_skill_names,
      default_disabled_builtin_skill_ids: definition.disabled_builtin_skills,
    },
    prompts: { recommended: definition.prompts, recommended_i18n: definition.prompts_i18n },
    defaults: definition.defaults,
    preferences: entry.stored.preferences,
    rules: { content: rules },
  };
}

/**
 * An agent of type `kestrix` is described without a backend, even if its record names one.
 */
function describeAgent({ agent_type, backend, agent_source }: ManagedAgent): AssistantAgent {
  return { type: agent_type, acp_backend: agent_type === 'kestrix' ? undefined : backend, source: agent_source };
}

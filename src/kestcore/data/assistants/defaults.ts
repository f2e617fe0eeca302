import type { AssistantDefault, AssistantDetail, AssistantPreferences } from '../../../common/records/assistant.ts';
import type { ConversationOverrides } from '../../../common/records/conversation.ts';
import type { Definition } from './definition.ts';

/** What a new conversation starts with: the caller's wish, else the fixed value, else what was used last. */
export function resolveDefaults(
  { defaults, disabled_builtin_skills }: Definition,
  last: AssistantPreferences,
  wishes: ConversationOverrides,
): ConversationOverrides {
  const hasFixedSkills = defaults.skills.mode === 'fixed';
  const model = wishes.model || pick(defaults.model, last.last_model_id);
  return {
    model,
    // A fixed model names no provider: the first one that offers it serves it.
    provider_id: defaults.model.mode !== 'fixed' && model === last.last_model_id ? last.last_provider_id : undefined,
    permission: wishes.permission || pick(defaults.permission, last.last_permission_value),
    thought_level: wishes.thought_level || pick(defaults.thought_level, last.last_thought_level_value),
    // Fixed skills belong to the assistant, so the caller's skills add to them.
    skill_ids: hasFixedSkills
      ? [...new Set([...defaults.skills.value, ...(wishes.skill_ids ?? [])])]
      : (wishes.skill_ids ?? last.last_skill_ids),
    disabled_builtin_skill_ids:
      wishes.disabled_builtin_skill_ids ??
      (hasFixedSkills ? disabled_builtin_skills : last.last_disabled_builtin_skill_ids),
    mcp_ids: wishes.mcp_ids ?? pick(defaults.mcps, last.last_mcp_ids),
  };
}

/**
 * For a conversation that somebody else begins, such as an agent or a guest: not the mode that the user has used last with
 * the assistant. "default" stands for the one in which the agent asks, whatever it calls that.
 */
export function chooseFirstMode({ defaults: { permission } }: Pick<AssistantDetail, 'defaults'>): string | undefined {
  return permission.mode === 'fixed' ? permission.value : 'default';
}

/** The preferences after these choices were used. A choice that is absent leaves the former one. */
export function rememberChoices(last: AssistantPreferences, used: ConversationOverrides): AssistantPreferences {
  return {
    last_model_id: used.model ?? last.last_model_id,
    last_provider_id: used.model === undefined ? last.last_provider_id : used.provider_id,
    last_permission_value: used.permission ?? last.last_permission_value,
    last_thought_level_value: used.thought_level ?? last.last_thought_level_value,
    last_skill_ids: used.skill_ids ?? last.last_skill_ids,
    last_disabled_builtin_skill_ids: used.disabled_builtin_skill_ids ?? last.last_disabled_builtin_skill_ids,
    last_mcp_ids: used.mcp_ids ?? last.last_mcp_ids,
  };
}

/** Models, modes and thought levels are one agent's own words; another agent would not know them. */
export function forgetAgentChoices(last: AssistantPreferences): AssistantPreferences {
  return {
    ...last,
    last_model_id: undefined,
    last_provider_id: undefined,
    last_permission_value: undefined,
    last_thought_level_value: undefined,
  };
}

function pick<Value>(choice: AssistantDefault<Value> | undefined, lastUsed: Value | undefined): Value | undefined {
  return choice?.mode === 'fixed' ? choice.value : lastUsed;
}

import { findMode } from '../../../../common/agent-modes.ts';
import { getPrimaryModels } from '../../../../common/models/capabilities.ts';
import type { AssistantDefault, AssistantDetail } from '../../../../common/records/assistant.ts';
import type { ModelChoice } from '../../../../common/records/model.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import { fieldsOf, textOf, textsOf, withoutAbsent } from '../../../../common/values.ts';
import { findChoice, type RuntimeSelectOption } from '../../../base/menus/select-option.ts';
import type { RuntimeModelInfo, RuntimeModeOptions } from '../../../state/agents/agent-runtime-catalog.ts';
import type { ProviderModel } from '../../../state/models/model-providers.ts';

/**
 * What a new conversation starts with: what the person chose by hand, while it is on offer, else the assistant's
 * default, else the agent's own. It is worked out anew at each render, so a list that arrives late undoes no choice.
 */

export interface ResolvedAssistantDefaults {
  modelId?: string;
  /** Whose model it is. A fixed one names none. */
  providerId?: string;
  permissionMode?: string;
  thoughtLevel?: string;
  mcpIds: string[];
}

export interface HandChoices {
  /** The assistant that they are for. */
  assistantId?: string;
  effort?: string;
  providerModel?: ModelChoice;
  agentModel?: string;
  mode?: string;
  thoughtLevel?: string;
  mcpIds?: string[];
  skillNames?: string[];
}

export interface Offers {
  providers: readonly ModelProvider[];
  modelInfo: RuntimeModelInfo | null;
  modes: RuntimeModeOptions;
  thoughtLevel: RuntimeSelectOption | null;
}

export function readHandChoices(value: unknown): HandChoices {
  const left = fieldsOf(value);
  const { id, use_model } = fieldsOf(left.providerModel);
  return withoutAbsent({
    assistantId: textOf(left.assistantId),
    effort: textOf(left.effort),
    providerModel: typeof id === 'string' && typeof use_model === 'string' ? { id, use_model } : undefined,
    agentModel: textOf(left.agentModel),
    mode: textOf(left.mode),
    thoughtLevel: textOf(left.thoughtLevel),
    mcpIds: left.mcpIds ? textsOf(left.mcpIds) : undefined,
    skillNames: left.skillNames ? textsOf(left.skillNames) : undefined,
  });
}

export function resolveAssistantDefaults(
  detail: Pick<AssistantDetail, 'defaults' | 'preferences'> | undefined,
): ResolvedAssistantDefaults {
  if (!detail) return { mcpIds: [] };
  const { defaults, preferences } = detail;
  return {
    modelId: pick(defaults.model, preferences.last_model_id) || undefined,
    providerId: defaults.model.mode === 'fixed' ? undefined : preferences.last_provider_id,
    permissionMode: pick(defaults.permission, preferences.last_permission_value) || undefined,
    thoughtLevel: pick(defaults.thought_level, preferences.last_thought_level_value) || undefined,
    mcpIds: pick(defaults.mcps, preferences.last_mcp_ids) ?? [],
  };
}

export function resolveChoices(offers: Offers, defaults: ResolvedAssistantDefaults, hand: HandChoices) {
  const modelIds = offers.modelInfo?.available_models.map(({ id }) => id);
  return {
    providerModel: resolveProviderModel(offers.providers, hand.providerModel, defaults),
    /** Absent, the agent takes its own default. */
    agentModel: [hand.agentModel, defaults.modelId].find((id) => id && (modelIds?.includes(id) ?? true)),
    mode: resolveMode(offers.modes, hand.mode, defaults.permissionMode),
    thoughtLevel: offers.thoughtLevel && resolveLevel(offers.thoughtLevel, hand.thoughtLevel, defaults.thoughtLevel),
    mcpIds: hand.mcpIds ?? defaults.mcpIds,
    skillNames: hand.skillNames ?? [],
  };
}

function pick<Value>(choice: AssistantDefault<Value> | undefined, lastUsed: Value | undefined): Value | undefined {
  return choice?.mode === 'fixed' ? choice.value : lastUsed;
}

function resolveProviderModel(
  providers: readonly ModelProvider[],
  chosen: ModelChoice | undefined,
  { modelId, providerId }: Pick<ResolvedAssistantDefaults, 'modelId' | 'providerId'>,
) {
  const all = providers.flatMap((provider) => getPrimaryModels(provider).map((model) => ({ provider, model })));
  const found =
    all.find(({ provider, model }) => provider.id === chosen?.id && model === chosen.use_model) ??
    all.find(({ provider, model }) => provider.id === providerId && model === modelId) ??
    all.find(({ model }) => model === modelId) ??
    all[0];
  return found && ({ ...found.provider, use_model: found.model } satisfies ProviderModel);
}

/** No guess for an agent that has not told its modes yet: it would be remembered as the user's choice. */
function resolveMode({ options, currentMode }: RuntimeModeOptions, chosen?: string, defaultMode?: string) {
  const offered = findChoice(options, chosen) ?? findMode(options, defaultMode ?? currentMode ?? '') ?? options[0];
  return offered?.value ?? chosen ?? defaultMode;
}

function resolveLevel(option: RuntimeSelectOption, chosen?: string, defaultLevel?: string): RuntimeSelectOption {
  const offered = findChoice(option.options, chosen) ?? findChoice(option.options, defaultLevel);
  return { ...option, currentValue: offered?.value ?? option.currentValue ?? option.options[0]?.value ?? null };
}

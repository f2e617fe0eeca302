import { getPrimaryModels } from '../../../../common/models/capabilities.ts';
import { isManagedProviderId } from '../../../../common/records/model.ts';
import type { ModelProvider } from '../../../../common/records/provider.ts';
import type { RuntimeSelectOption } from '../../../base/menus/select-option.ts';
import type { RuntimeModeOptions } from '../../../state/agents/agent-runtime-catalog.ts';

export const MANAGED_CODEX_MODES: RuntimeModeOptions = {
  currentMode: 'auto',
  options: ['read-only', 'auto', 'full-access'].map((value) => ({ value, label: value })),
};

export const MANAGED_CODEX_THOUGHT_LEVEL: RuntimeSelectOption = {
  id: 'reasoning_effort',
  category: 'thought_level',
  currentValue: 'medium',
  options: [{ value: 'medium', label: 'medium' }],
};

/** The account's providers, with only the models that Codex can speak to. */
export function selectManagedProviders(providers: readonly ModelProvider[]): ModelProvider[] {
  return providers.flatMap((provider) => {
    const models = getPrimaryModels(provider).filter(
      (model) => provider.model_settings?.[model]?.openai_api_mode === 'responses',
    );
    return isManagedProviderId(provider.id) && provider.enabled !== false && models.length > 0
      ? { ...provider, models }
      : [];
  });
}

/*
 * Builds the menu option for a model's effort from what effortsOf lists for it. A missing model,
 * or one that fails the check for efforts and protocol, gives null, so an option that is built has
 * at least one entry.
 */
import { effortsOf } from '../../../common/models/capabilities.ts';
import type { RuntimeSelectOption } from '../../base/menus/select-option.ts';
import type { ProviderModel } from './model-providers.ts';

export const AUTO_EFFORT = 'auto';

const PROTOCOLS = ['openai', 'custom', 'new-api'];

type Model = Pick<ProviderModel, 'use_model' | 'platform' | 'model_protocols'>;

export function supportsReasoningEffort({ use_model, platform, model_protocols }: Model): boolean {
  // A protocol set for this very model wins over its platform: { m: 'openai' } lets m pass on any
  // platform.
  return effortsOf(use_model).length > 0 && PROTOCOLS.includes(model_protocols?.[use_model] ?? platform);
}

/** The thought levels of a provider's model, labelled by their values. An effort that it lacks counts as "auto". */
export function buildReasoningEffortOption(model: Model | undefined, effort: string): RuntimeSelectOption | null {
  if (!model || !supportsReasoningEffort(model)) return null;
  const values = effortsOf(model.use_model);
  return {
    id: 'reasoning_effort',
    category: 'thought_level',
    currentValue: values.find((value) => value === effort) ?? AUTO_EFFORT,
    options: values.map((value) => ({ value, label: value })),
  };
}

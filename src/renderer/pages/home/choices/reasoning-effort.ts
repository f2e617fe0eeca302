import type { RuntimeSelectOption } from '../../../base/menus/select-option.ts';
import type { ProviderModel } from '../../../state/models/model-providers.ts';

export const AUTO_EFFORT = 'auto';

const PROTOCOLS = ['openai', 'custom', 'new-api'];

/** The thought levels of a provider's model, labelled by their values. An effort that it lacks counts as "auto". */
export function buildReasoningEffortOption(
  model: Pick<ProviderModel, 'use_model' | 'platform' | 'model_protocols'> | undefined,
  effort: string,
): RuntimeSelectOption | null {
  if (!model || !/^(gpt-5|o[134](-|$))/i.test(model.use_model)) return null;
  if (!PROTOCOLS.includes(model.model_protocols?.[model.use_model] ?? model.platform)) return null;
  const values = [AUTO_EFFORT, 'low', 'medium', 'high', ...(/^gpt-5\.[2-9]/i.test(model.use_model) ? ['xhigh'] : [])];
  return {
    id: 'reasoning_effort',
    category: 'thought_level',
    currentValue: values.includes(effort) ? effort : AUTO_EFFORT,
    options: values.map((value) => ({ value, label: value })),
  };
}

/*
 * Merges up to three sources into one description of a session's model: an id, a label and the
 * list to choose from. The first source that is present supplies the list, while gaps in its
 * current id may be filled from the record.
 */
import type { AgentModelInfo } from '../../../../common/records/agent.ts';
import type { RuntimeSelectOption } from '../../../base/menus/select-option.ts';

/** The session's own option wins over what the agent said in the stream, and that over the conversation's record. */
export function resolveModelInfo(
  option: RuntimeSelectOption | null,
  streamed: AgentModelInfo | null,
  initialModelId: string | undefined,
): AgentModelInfo | null {
  if (option) {
    const models = option.options.map(({ value, ...texts }) => ({ id: value, ...texts }));
    // The record's id is used here even if the option does not list it; its label is then the id
    // itself.
    return describe(models, option.currentValue || initialModelId);
  }
  if (!streamed) return initialModelId ? describe([], initialModelId) : null;
  const { available_models, current_model_id, current_model_label } = streamed;
  // The record may be out of date, so its model counts only if the agent lists it.
  const listedInitial = available_models.find(({ id }) => id === initialModelId)?.id;
  return describe(available_models, current_model_id || listedInitial, current_model_label);
}

/**
 * The listed label comes first, then the given one, then the id. `||` makes empty texts count as
 * missing.
 */
function describe(models: AgentModelInfo['available_models'], id?: string, label?: string | null): AgentModelInfo {
  return {
    current_model_id: id || null,
    current_model_label: models.find((model) => model.id === id)?.label || label || id || null,
    available_models: models,
  };
}

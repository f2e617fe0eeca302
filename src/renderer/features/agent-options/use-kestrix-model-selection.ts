import { useMemo, useState } from 'react';
import type { ModelProvider } from '../../../common/records/provider.ts';
import {
  isProviderLost,
  type ProviderModel,
  useModelProviderList,
  useProvidersQuery,
} from '../../state/models/model-providers.ts';

const MODEL_NAME_LIMIT = 20;

interface KestrixModelSource {
  initialModel: ProviderModel | undefined;
  /** Resolves true when the conversation has taken the model. */
  onSelectModel(provider: ModelProvider, model: string): Promise<boolean>;
}

export type KestrixModelSelection = ReturnType<typeof useKestrixModelSelection>;

/** The model of a conversation with our own engine: any chat model of any provider. */
export function useKestrixModelSelection({ initialModel, onSelectModel }: KestrixModelSource) {
  const { providers: all, getAvailableModels } = useModelProviderList();
  const providers = useMemo(() => all.filter(({ platform }) => !/gemini-with-google-auth/i.test(platform)), [all]);

  const initialKey = JSON.stringify([initialModel?.id, initialModel?.use_model, initialModel?.base_url]);
  const [held, setHeld] = useState({ initialKey, model: initialModel });
  if (held.initialKey !== initialKey) setHeld({ initialKey, model: initialModel });
  const current_model = useMemo(() => held.model && completeModel(held.model, providers), [held.model, providers]);

  const { data: known, isValidating } = useProvidersQuery();
  // A provider that has just been added is in the list that is on its way.
  const isLost = !isValidating && isProviderLost(known, held.model?.id ?? '');
  const model = held.model?.use_model;
  const lostModel = isLost ? model : undefined;
  /** A lost one is named no more, as another provider may offer a model of this name. */
  const shownModel = isLost ? undefined : model;

  async function handleSelectModel(provider: ModelProvider, use_model: string): Promise<void> {
    if (provider.id === held.model?.id && use_model === held.model.use_model) return;
    if (!(await onSelectModel(provider, use_model))) return;
    setHeld((former) => ({ ...former, model: { ...provider, use_model } }));
  }

  return {
    current_model,
    lostModel,
    shownModel,
    providers,
    getAvailableModels,
    handleSelectModel,
    getDisplayModelName,
  };
}

export function getDisplayModelName(model = ''): string {
  return model.length > MODEL_NAME_LIMIT ? `${model.slice(0, MODEL_NAME_LIMIT)}...` : model;
}

/** A stored conversation names only the provider's id and the model. */
function completeModel(model: ProviderModel, providers: readonly ModelProvider[]): ProviderModel {
  const provider = providers.find(({ id }) => id === model.id);
  if (!provider) return model;
  return {
    ...model,
    name: model.name || provider.name,
    platform: model.platform || provider.platform,
    model_protocols: { ...provider.model_protocols, ...model.model_protocols },
    model_settings: { ...provider.model_settings, ...model.model_settings },
  };
}

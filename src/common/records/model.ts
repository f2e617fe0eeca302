/** A model as the backend stores it. */
export interface ApiModelRef {
  provider_id: string;
  model: string;
  use_model?: string;
}

/** A model as the windows hold it: `id` is its provider's id, `use_model` its name. */
export interface ModelSelection {
  id: string;
  platform: string;
  name: string;
  base_url: string;
  api_key: string;
  use_model: string;
}

/** What it takes to name a model. */
export type ModelChoice = Pick<ModelSelection, 'id' | 'use_model'>;

/** Whether the provider belongs to the cloud account. */
export function isManagedProviderId(providerId: string | undefined): boolean {
  return providerId?.startsWith('orvel_') ?? false;
}

export function toApiModelOptional(selection: Partial<ModelChoice> | null | undefined): ApiModelRef | undefined {
  if (!selection?.id?.trim() || !selection.use_model?.trim()) return undefined;
  return { provider_id: selection.id, model: selection.use_model };
}

export function fromApiModel(ref: ApiModelRef): ModelSelection {
  const use_model = ref.use_model ?? ref.model;
  return { id: ref.provider_id, use_model, platform: '', name: '', base_url: '', api_key: '' };
}

export function fromApiModelOptional(ref: ApiModelRef | null | undefined): ModelSelection | undefined {
  return ref ? fromApiModel(ref) : undefined;
}

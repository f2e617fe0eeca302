import { getPrimaryModels } from '../../../common/models/capabilities.ts';
import { isManagedProviderId, type ModelChoice } from '../../../common/records/model.ts';
import type { ModelProvider } from '../../../common/records/provider.ts';

/** A picker offers a search when it holds more entries than this. */
export const MODEL_SEARCH_THRESHOLD = 5;

export interface ModelEntry {
  id: string;
  label?: string;
  description?: string;
}

export interface ModelGroup {
  key: string;
  title?: string;
  models: ModelEntry[];
}

export function filterModelGroups(groups: readonly ModelGroup[], query: string): ModelGroup[] {
  const wanted = query.trim().toLowerCase();
  const matches = ({ id, label }: ModelEntry) => (label || id).toLowerCase().includes(wanted);
  return groups
    .map((group) => ({ ...group, models: group.models.filter(matches) }))
    .filter(({ models }) => models.length > 0);
}

/** What Enter chooses: the model whose whole name was typed, else the first that was found. */
export function findTypedModel(groups: readonly ModelGroup[], query: string): ModelEntry | undefined {
  const wanted = query.trim().toLowerCase();
  const found = wanted ? filterModelGroups(groups, query).flatMap(({ models }) => models) : [];
  return found.find(({ id, label }) => (label || id).toLowerCase() === wanted) ?? found[0];
}

export function toModelEntryId({ id, use_model }: ModelChoice): string {
  return `${id}::${use_model}`;
}

/** The cloud account's models go by the name of their provider. */
export function getProviderModelLabel({ id, name }: Pick<ModelProvider, 'id' | 'name'>, model: string): string {
  return (isManagedProviderId(id) && name) || model;
}

export function buildProviderGroups(providers: readonly ModelProvider[]): ModelGroup[] {
  return providers.map((provider) => ({
    key: provider.id,
    title: provider.name,
    models: getPrimaryModels(provider).map((use_model) => ({
      id: toModelEntryId({ id: provider.id, use_model }),
      label: getProviderModelLabel(provider, use_model),
    })),
  }));
}

/** The same models as one list, each described by its provider. */
export function listProviderModels(providers: readonly ModelProvider[]): ModelEntry[] {
  return buildProviderGroups(providers).flatMap(({ title, models }) =>
    models.map((entry) => ({ ...entry, description: title })),
  );
}

/** Looked up rather than split, since ids and model names may hold the separator. */
export function findProviderModel(providers: readonly ModelProvider[], entryId: string) {
  for (const provider of providers) {
    const model = provider.models.find((use_model) => toModelEntryId({ id: provider.id, use_model }) === entryId);
    if (model) return { provider, model };
  }
  return undefined;
}

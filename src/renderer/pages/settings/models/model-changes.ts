import type { ModelProvider, ModelSettings } from '../../../../common/records/provider.ts';

/** The backend replaces each map whole, so every change of one model carries the entries of the others. */

type Changes = Partial<ModelProvider>;

/** "auto" stands for no entry. */
export interface ModelConfiguration {
  protocol: string;
  imageInput: NonNullable<ModelSettings['image_input']>;
  apiMode: NonNullable<ModelSettings['openai_api_mode']> | 'auto';
}

/** Forgets all about the other models: one that is added again starts afresh. */
export function keepModels(provider: ModelProvider, models: string[]): Changes {
  const isKept = (model: string) => models.includes(model);
  return {
    models,
    model_enabled: filterEntries(provider.model_enabled, isKept),
    model_health: filterEntries(provider.model_health, isKept),
    model_protocols: filterEntries(provider.model_protocols, isKept),
    model_settings: filterEntries(provider.model_settings, isKept),
  };
}

export function removeModel(provider: ModelProvider, model: string): Changes {
  return keepModels(
    provider,
    provider.models.filter((other) => other !== model),
  );
}

export function switchModel(provider: ModelProvider, model: string, isEnabled: boolean): Changes {
  return { model_enabled: { ...provider.model_enabled, [model]: isEnabled } };
}

export function readConfiguration(provider: ModelProvider, model: string): ModelConfiguration {
  const { image_input = 'auto', openai_api_mode } = provider.model_settings?.[model] ?? {};
  const protocol = provider.model_protocols?.[model] ?? 'auto';
  return { protocol, imageInput: image_input, apiMode: openai_api_mode ?? 'auto' };
}

export function configureModel(provider: ModelProvider, model: string, configuration: ModelConfiguration): Changes {
  const { protocol, imageInput, apiMode } = configuration;
  const otherProtocols = filterEntries(provider.model_protocols, (other) => other !== model);
  const settings = { image_input: imageInput, ...(apiMode !== 'auto' && { openai_api_mode: apiMode }) };
  return {
    model_protocols: protocol === 'auto' ? otherProtocols : { ...otherProtocols, [model]: protocol },
    model_settings: { ...provider.model_settings, [model]: settings },
  };
}

export function speaksOpenAi(provider: ModelProvider, { protocol }: ModelConfiguration): boolean {
  return !['anthropic', 'gemini'].includes(protocol === 'auto' ? provider.platform : protocol);
}

function filterEntries<Value>(entries: Record<string, Value> | undefined, isKept: (model: string) => boolean) {
  return Object.fromEntries(Object.entries(entries ?? {}).filter(([model]) => isKept(model)));
}

import { getPrimaryModels, selectChatProviders } from './models/capabilities.ts';
import type { Assistant } from './records/assistant.ts';
import type { ChannelPlatformSettings } from './records/channel.ts';
import type { ModelChoice } from './records/model.ts';
import type { ModelProvider } from './records/provider.ts';

/** Who answers on a chat platform. The settings page shows, and the backend runs, what this rule gives. */
export function resolveChannelAssistant(saved: ChannelPlatformSettings['assistant'], assistants: readonly Assistant[]) {
  const isNamed = Boolean(saved?.assistant_id || saved?.custom_agent_id || saved?.backend || saved?.agent_type);
  const assistant = isNamed
    ? assistants.find(({ id }) => id === saved?.assistant_id)
    : pickDefaultChannelAssistant(assistants);
  return { assistant, hasBrokenSavedAssistant: isNamed && !assistant };
}

/** With which model the built-in engine answers there: the saved one, else the first on offer. */
export function resolveChannelModel(
  saved: ChannelPlatformSettings['default_model'],
  providers: readonly ModelProvider[],
): { model: ModelChoice | undefined; hasBrokenSavedModel: boolean } {
  const offered = selectChatProviders(providers).flatMap((provider) =>
    getPrimaryModels(provider).map((use_model) => ({ id: provider.id, use_model })),
  );
  const isNamed = Boolean(saved?.id && saved.use_model);
  const model = isNamed ? offered.find((one) => one.id === saved?.id && one.use_model === saved.use_model) : offered[0];
  return { model, hasBrokenSavedModel: isNamed && !model };
}

function pickDefaultChannelAssistant(assistants: readonly Assistant[]): Assistant | undefined {
  const ofEngine = assistants.filter(({ agent }) => agent?.type === 'kestrix');
  return ofEngine.find(({ source }) => source === 'generated') ?? ofEngine[0] ?? assistants[0];
}

import type { Assistant } from './records/assistant.ts';
import type { ChannelPlatformSettings } from './records/channel.ts';

/** Who answers on a chat platform. The settings page shows, and the backend runs, what this rule gives. */
export function resolveChannelAssistant(saved: ChannelPlatformSettings['assistant'], assistants: readonly Assistant[]) {
  const isNamed = Boolean(saved?.assistant_id || saved?.custom_agent_id || saved?.backend || saved?.agent_type);
  const assistant = isNamed
    ? assistants.find(({ id }) => id === saved?.assistant_id)
    : pickDefaultChannelAssistant(assistants);
  return { assistant, hasBrokenSavedAssistant: isNamed && !assistant };
}

function pickDefaultChannelAssistant(assistants: readonly Assistant[]): Assistant | undefined {
  const ofEngine = assistants.filter(({ agent }) => agent?.type === 'kestrix');
  return ofEngine.find(({ source }) => source === 'generated') ?? ofEngine[0] ?? assistants[0];
}

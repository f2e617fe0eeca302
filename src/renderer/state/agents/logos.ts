import { useMemo } from 'react';
import type { ManagedAgent } from '../../../common/records/agent.ts';
import { useManagedAgentsQuery } from './agent-runtime-catalog.ts';
import { type AvatarValue, classifyAvatarValue } from './avatar.ts';

/** Avatar texts by lower-cased backend, agent type or id. */
export type AgentLogos = ReadonlyMap<string, string>;

export type AgentLogoQuery = Partial<Pick<ManagedAgent, 'icon' | 'isExtension' | 'custom_agent_id' | 'backend'>>;

/** Every row of a list asks, and logos hardly change. */
const AS_FETCHED = { revalidateIfStale: false, shouldRetryOnError: false };

/** Empty until loaded, and when the agents cannot be listed: the generic icon then stands in. */
export function useAgentLogos(): AgentLogos {
  const { data } = useManagedAgentsQuery(AS_FETCHED);
  return useMemo(() => buildAgentLogos(data ?? []), [data]);
}

export function buildAgentLogos(agents: readonly Partial<ManagedAgent>[]): AgentLogos {
  const logos = new Map<string, string>();
  for (const { avatar, icon, backend, agent_type, id, custom_agent_id } of agents) {
    const logo = avatar || icon;
    for (const key of [backend, agent_type, id, custom_agent_id]) {
      if (logo && key?.trim()) logos.set(key.trim().toLowerCase(), logo);
    }
  }
  return logos;
}

/** The address of an image; nothing for an emoji. An agent's own icon has the last word. */
export function resolveAgentLogo(logos: AgentLogos, agent: AgentLogoQuery): string | undefined {
  const texts = agent.icon ? [agent.icon] : lookUp(logos, agent);
  return texts.map(classifyAvatarValue).flatMap((avatar) => (avatar.kind === 'image' ? avatar.value : []))[0];
}

export function resolveAgentAvatar(logos: AgentLogos, agent: AgentLogoQuery): AvatarValue {
  const avatars = [agent.icon, ...lookUp(logos, agent)].map(classifyAvatarValue);
  return avatars.find(({ kind }) => kind !== 'fallback') ?? { kind: 'fallback' };
}

function lookUp(logos: AgentLogos, { isExtension, custom_agent_id, backend }: AgentLogoQuery): string[] {
  const extensionKey = isExtension ? custom_agent_id?.split(':').at(-1) : undefined;
  return [extensionKey, backend].flatMap((key) => logos.get(key?.toLowerCase() ?? '') ?? []);
}

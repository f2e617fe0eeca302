import type { Assistant } from '../../../common/records/assistant.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { isRecord } from '../../../common/values.ts';
import { asText } from '../../base/values/fields.ts';
import {
  type AssistantDisplayInfo,
  findAssistantByIdVariant,
  toAssistantDisplayInfo,
  toConversationAssistantDisplayInfo,
} from '../agents/assistant-identity.ts';
import { avatarToLogo, isLocalFilesystemPath } from '../agents/avatar.ts';
import {
  getAssistantIdsFromExtra,
  getConversationAgentId,
  getConversationAgentName,
  getConversationPresetPayload,
  getCustomAgentIdsFromExtra,
  isAssistantConversation,
} from '../agents/conversation-agent.ts';
import { type AgentLogos, resolveAgentLogo } from '../agents/logos.ts';
import { resolveAssistantFromPreset } from '../agents/preset-assistant.ts';

export type IdentifiedConversation = Pick<Conversation, 'type' | 'assistant' | 'extra'>;

export interface ConversationAssistantInfo {
  info: AssistantDisplayInfo | null;
  /** A source that may still answer is on its way. */
  isLoading: boolean;
}

/** Each source is absent while it loads. */
export interface IdentitySources {
  language: string;
  logos: AgentLogos;
  assistants?: readonly Assistant[];
  adapters?: readonly unknown[];
  /** Null when it cannot be read. */
  remoteAgent?: { name: string; avatar?: string } | null;
}

const LOADING = { info: null, isLoading: true };

/** Whom a conversation talks to, by the most specific source that knows. */
export function resolveConversationAssistant(
  conversation: IdentifiedConversation,
  sources: IdentitySources,
): ConversationAssistantInfo {
  const { assistant } = conversation;
  const { assistants, adapters, remoteAgent, language } = sources;
  const listed = findAssistantByIdVariant(assistants ?? [], getCandidateIds(conversation));

  if (assistant) {
    if (!needsAssistantList(conversation)) return answer(toConversationAssistantDisplayInfo(assistant));
    if (listed) return answer(toAssistantDisplayInfo(listed, language));
    return assistants ? answer(toConversationAssistantDisplayInfo(assistant)) : LOADING;
  }
  if (getRemoteAgentId(conversation)) {
    if (remoteAgent === undefined) return LOADING;
    return answer(remoteAgent && { name: remoteAgent.name, ...avatarToLogo(remoteAgent.avatar) });
  }
  if (listed) return answer(toAssistantDisplayInfo(listed, language));
  const preset = resolveAssistantFromPreset(conversation, language, assistants ?? []);
  if (preset) return answer(preset);
  if (!assistants && needsAssistantList(conversation)) return LOADING;

  const adapterId = getAdapterId(conversation);
  if (adapterId && !adapters) return LOADING;
  return answer(describeAdapter(adapterId, adapters) ?? describeAgent(conversation, sources.logos));
}

export function needsAssistantList(conversation: IdentifiedConversation): boolean {
  // A window shows no local file, but the list has that picture under an address.
  if (conversation.assistant) return isLocalFilesystemPath(conversation.assistant.avatar?.trim() ?? '');
  return getCandidateIds(conversation).length > 0 || getConversationPresetPayload(conversation).hasPayload;
}

export function getRemoteAgentId({ type, assistant, extra }: IdentifiedConversation): string | undefined {
  return type === 'remote' && !assistant ? extra.remoteAgentId : undefined;
}

/** "ext:", the name of an extension, ":" and the id of one of its agents. */
export function getAdapterId(conversation: IdentifiedConversation): string | undefined {
  return conversation.assistant ? undefined : getCandidateIds(conversation).find((id) => id.startsWith('ext:'));
}

function getCandidateIds(conversation: IdentifiedConversation): string[] {
  const assistantIds = getAssistantIdsFromExtra(conversation);
  const customIds = getCustomAgentIdsFromExtra(conversation);
  if (conversation.assistant) return [conversation.assistant.id, ...assistantIds, ...customIds];
  return isAssistantConversation(conversation) ? assistantIds : customIds;
}

function describeAdapter(adapterId = '', adapters: readonly unknown[] = []): AssistantDisplayInfo | undefined {
  const [, extension, ...rest] = adapterId.split(':');
  const id = rest.join(':');
  const adapter = adapters.filter(isRecord).find((one) => one._extensionName === extension && one.id === id);
  if (!adapter) return undefined;
  return { name: asText(adapter.name) || id, ...avatarToLogo(asText(adapter.avatar)) };
}

function describeAgent(conversation: IdentifiedConversation, logos: AgentLogos): AssistantDisplayInfo | null {
  const name = getConversationAgentName(conversation);
  if (!name || !getConversationAgentId(conversation)) return null;
  const { backend } = conversation.extra;
  const logo = resolveAgentLogo(logos, { backend });
  return logo ? { name, logo, isEmoji: false, backend } : { name, ...avatarToLogo('') };
}

function answer(info: AssistantDisplayInfo | null): ConversationAssistantInfo {
  return { info, isLoading: false };
}

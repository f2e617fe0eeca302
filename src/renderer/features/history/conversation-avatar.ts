/*
 * Chooses the picture and label of a conversation from the best source there is: the assistant
 * info first, then the assistant saved in the conversation, then the logo of its agent.
 */
import type { Conversation } from '../../../common/records/conversation.ts';
import type { AssistantDisplayInfo } from '../../state/agents/assistant-identity.ts';
import { classifyAvatarValue } from '../../state/agents/avatar.ts';
import { getConversationBackend } from '../../state/agents/conversation-agent.ts';
import { type AgentLogos, resolveAgentLogo } from '../../state/agents/logos.ts';

/**
 * A union, so `value` can be read only for the kinds that have one.
 */
export type ConversationAvatarValue = { label: string } & (
  | { kind: 'emoji' | 'image'; value: string }
  | { kind: 'assistant_fallback' | 'fallback' }
);

export function resolveConversationAvatar(
  conversation: Conversation,
  info: AssistantDisplayInfo | null | undefined,
  logos: AgentLogos,
): ConversationAvatarValue {
  // Must come before the next line, which would treat a fallback as an image.
  if (info?.isFallback) return { kind: 'assistant_fallback', label: info.name };
  if (info) return { kind: info.isEmoji ? 'emoji' : 'image', value: info.logo, label: info.name };

  const { assistant } = conversation;
  if (assistant) {
    // A name of only spaces trims to nothing, and the id is used.
    const label = assistant.name.trim() || assistant.id;
    const avatar = classifyAvatarValue(assistant.avatar);
    return avatar.kind === 'fallback' ? { kind: 'assistant_fallback', label } : { ...avatar, label };
  }

  // `||` rather than `??`, so a blank backend also becomes `agent`. The same word finds the logo
  // and serves as the label.
  const backend = getConversationBackend(conversation)?.trim() || 'agent';
  const logo = resolveAgentLogo(logos, { backend });
  return logo ? { kind: 'image', value: logo, label: backend } : { kind: 'fallback', label: backend };
}

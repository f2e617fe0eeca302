/*
 * Draws the small picture beside a conversation. The assistant info and the agent logos come from
 * hooks, `resolveConversationAvatar` turns them into one value, and its `kind` decides which
 * single branch is drawn.
 */
import { Bot, MessageSquare } from 'lucide-react';
import type { Conversation } from '../../../common/records/conversation.ts';
import { CurrentColorImage } from '../../base/widgets/CurrentColorImage.tsx';
import { useAgentLogos } from '../../state/agents/logos.ts';
import { useConversationAssistantInfo } from '../../state/assistants/use-conversation-assistant-info.ts';
import styles from './ConversationAvatar.module.css';
import { resolveConversationAvatar } from './conversation-avatar.ts';

/**
 * `size` is in pixels and sets both the font size, which scales an emoji, and the size of the two
 * icons.
 */
export function ConversationAvatar({ conversation, size = 18 }: { conversation: Conversation; size?: number }) {
  const { info } = useConversationAssistantInfo(conversation);
  // The label serves as the tooltip in each case, so the icons themselves can be hidden from
  // screen readers.
  const avatar = resolveConversationAvatar(conversation, info, useAgentLogos());
  return (
    <span className={styles.avatar} style={{ fontSize: size }} title={avatar.label}>
      {avatar.kind === 'emoji' && avatar.value}
      {avatar.kind === 'image' && <CurrentColorImage src={avatar.value} alt={avatar.label} className={styles.image} />}
      {avatar.kind === 'assistant_fallback' && <Bot size={size} aria-hidden />}
      {avatar.kind === 'fallback' && <MessageSquare size={size} aria-hidden />}
    </span>
  );
}

import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { AgentLogo } from '../../agents/AgentLogo.tsx';
import { toConversationAssistantDisplayInfo } from '../../agents/assistant-identity.ts';
import { getConversationBackend } from '../../agents/conversation-agent.ts';
import { conversationCacheKey, getConversationOrNull } from '../../conversation-state/conversation-cache.ts';
import { EllipsisText } from '../../widgets/EllipsisText.tsx';

/** The open conversation's logo and name; the product's name while there is none. */
export function MobileTitle({ conversationId }: { conversationId: string | undefined }) {
  const { t } = useTranslation();
  const { data: conversation } = useSWR(conversationId && conversationCacheKey(conversationId), () =>
    conversationId ? getConversationOrNull(conversationId) : null,
  );
  const assistant = conversation?.assistant && toConversationAssistantDisplayInfo(conversation.assistant);
  return (
    <>
      {conversation && (
        <AgentLogo
          backend={getConversationBackend(conversation)}
          agent_name={assistant?.name}
          agentLogo={assistant?.logo}
          agentLogoIsEmoji={assistant?.isEmoji}
          agentLogoIsFallback={assistant?.isFallback}
        />
      )}
      <EllipsisText dir="auto">{conversation?.name || t('login.brand')}</EllipsisText>
    </>
  );
}

/*
 * Names what is open in the mobile title bar. The conversation comes through SWR, the team from
 * its own cache, and the assistant only refines the logo. A team's name goes before the
 * conversation's, and an empty name counts as none.
 */
import { Users } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { AgentLogo } from '../../../state/agents/AgentLogo.tsx';
import { getConversationBackend } from '../../../state/agents/conversation-agent.ts';
import { useConversationAssistantInfo } from '../../../state/assistants/use-conversation-assistant-info.ts';
import { conversationCacheKey, getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { useTeam } from '../../../state/teams/team-cache.ts';

/** The open conversation's or team's logo and name; the product's name while there is none. */
export function MobileTitle({ conversationId, teamId }: { conversationId?: string; teamId?: string }) {
  const { t } = useTranslation();
  // Without an id the key is falsy and SWR fetches nothing. With one, the shared cache key lets
  // this title follow what others load or change under it.
  const { data: conversation } = useSWR(conversationId && conversationCacheKey(conversationId), () =>
    conversationId ? getConversationOrNull(conversationId) : null,
  );
  const team = useTeam(teamId).data;
  // Called even while there is no conversation, since hooks must run in the same order on each
  // render.
  const assistant = useConversationAssistantInfo(conversation).info;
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
      {team && <Users aria-hidden />}
      <EllipsisText dir="auto">{team?.name || conversation?.name || t('login.brand')}</EllipsisText>
    </>
  );
}

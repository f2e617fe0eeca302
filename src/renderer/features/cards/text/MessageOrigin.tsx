/*
 * Draws a caption for each origin that a message's content records, and nothing for a message
 * without one. A teammate's logo is found in steps: the sender's conversation id leads to the
 * conversation, and that to the assistant's info.
 */
import { clsx } from 'clsx';
import { Clock } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { TextMessageContent } from '../../../../common/records/message.ts';
import { TEAM_SYSTEM_SENDER } from '../../../../common/records/team.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { AgentLogo } from '../../../state/agents/AgentLogo.tsx';
import { useConversationAssistantInfo } from '../../../state/assistants/use-conversation-assistant-info.ts';
import { useMemberConversation } from '../../../state/teams/team-cache.ts';
import card from '../parts/card.module.css';

/**
 * The year is left out, so the caption stays short.
 */
const TRIGGER_TIME = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

/** Names the scheduled task or the teammate that a message came from. */
export function MessageOrigin({ content }: { content: TextMessageContent }) {
  const { t, i18n } = useTranslation();
  // The two captions do not exclude each other. A teammate's needs the name as well as the flag,
  // and the team system's fixed sender name is replaced by a translated one.
  const { cronMeta, teammateMessage, senderName } = content;
  return (
    <>
      {cronMeta && (
        <p className={clsx(card.line, card.caption)} title={cronMeta.cron_job_name}>
          <Clock size={14} aria-hidden />
          <span>{formatDateTime(cronMeta.triggered_at, i18n.language, TRIGGER_TIME)}</span>
        </p>
      )}
      {teammateMessage && senderName && (
        <p className={clsx(card.line, card.caption)} style={{ color: 'var(--member-ink, var(--text-secondary))' }}>
          <TeammateSenderAvatar {...content} />
          <span>{senderName === TEAM_SYSTEM_SENDER ? t('team.systemNotice.sender') : senderName}</span>
        </p>
      )}
    </>
  );
}

function TeammateSenderAvatar({ senderName, senderConversationId, senderAgentType }: TextMessageContent) {
  // These lookups sit in a component of their own because hooks cannot be called conditionally:
  // they run only where a teammate's caption is drawn. As long as info is undefined, AgentLogo
  // gets just the agent type and name from the message itself.
  const sender = useMemberConversation(senderConversationId);
  const { info } = useConversationAssistantInfo(sender);
  return (
    <AgentLogo
      backend={senderAgentType}
      agent_name={senderName}
      agentLogo={info?.logo}
      agentLogoIsEmoji={info?.isEmoji}
      agentLogoIsFallback={info?.isFallback}
    />
  );
}

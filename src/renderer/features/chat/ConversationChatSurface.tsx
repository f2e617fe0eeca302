import { type ReactNode, useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { isLegacyConversationType } from '../../../common/conversation-kind.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { useStore } from '../../base/react/store.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { AgentLogo } from '../../state/agents/AgentLogo.tsx';
import type { AssistantDisplayInfo } from '../../state/agents/assistant-identity.ts';
import { getConversationBackend } from '../../state/agents/conversation-agent.ts';
import { useConversationAssistantInfo } from '../../state/assistants/use-conversation-assistant-info.ts';
import type { ConversationContextValue } from '../../state/conversations/conversation-context.ts';
import { CronJobManager } from '../../state/schedules/CronJobManager.tsx';
import { getCronJobIdFromExtra } from '../../state/schedules/jobs.ts';
import { MessageList } from '../message-list/MessageList.tsx';
import { useActiveLease } from './active-lease.ts';
import { ChatLayout } from './ChatLayout.tsx';
import { RuntimeRestartButton } from './RuntimeRestartButton.tsx';
import { createAgentState } from './stream/agent-state.ts';
import { ChatColumn } from './surface/ChatColumn.tsx';
import { ConversationEmptyState } from './surface/ConversationEmptyState.tsx';
import { LiveChat } from './surface/LiveChat.tsx';
import type { TeamRuntimeBinding } from './team-binding.ts';
import { ConversationWorkspacePanel } from './workspace-panel.ts';

const DEFAULT_ACP_BACKEND = 'claude';

/** One conversation with its header. Give it the conversation's id as its key: none of its state fits another. */
export function ConversationChatSurface({ conversation }: { conversation: Conversation }) {
  const { id, name, extra } = conversation;
  const { t } = useTranslation();
  const { info, isLoading } = useConversationAssistantInfo(conversation);
  const backend = getConversationBackend(conversation, info?.backend) ?? DEFAULT_ACP_BACKEND;
  const agentName = info?.name || extra.agent_name;
  const context = useMemo(() => toContextValue(conversation, info), [conversation, info]);
  const agent = useMemo(() => createAgentState(id), [id]);
  const isMobile = useIsMobile();
  const availability = useStore(agent, ({ status }) => (status === 'starting' ? 'initializing' : 'ready'));

  useActiveLease({ type: 'conversation', id });

  const logo = (
    <AgentLogo
      backend={backend}
      agent_name={agentName}
      agentLogo={info?.logo}
      agentLogoIsEmoji={info?.isEmoji}
      agentLogoIsFallback={info?.isFallback}
    />
  );
  const restartButton = <RuntimeRestartButton conversation_id={id} availability={availability} />;
  const awaits = context.cron_job_id ? (availability === 'initializing' ? 'start' : 'message') : undefined;
  const emptySlot = <ConversationEmptyState name={agentName} backend={backend} awaits={awaits} assistant={info} />;

  return (
    <ChatLayout
      conversation_id={id}
      title={name}
      sider={<ConversationWorkspacePanel conversation={conversation} />}
      siderTitle={t('conversation.workspace.title')}
      workspaceEnabled={Boolean(extra.workspace)}
      workspacePath={extra.workspace}
      isTemporaryWorkspace={extra.is_temporary_workspace}
      previewHosted={Boolean(conversation.project_id)}
      headerLeading={!isLoading && logo}
      headerExtra={
        <>
          <CronJobManager conversation_id={id} cron_job_id={context.cron_job_id} />
          {conversation.type === 'acp' && !isMobile && restartButton}
        </>
      }
    >
      <ChatColumn context={context}>
        {context.hideSendBox ? (
          <MessageList isProcessing={false} emptySlot={emptySlot} />
        ) : (
          <LiveChat {...{ id, type: context.type, conversation, backend, agentName, agent }} emptySlot={emptySlot} />
        )}
      </ChatColumn>
    </ChatLayout>
  );
}

interface MemberChatSurfaceProps {
  conversation: Conversation;
  agentName: string;
  team: TeamRuntimeBinding;
  emptySlot: ReactNode;
}

/** One of the chats on a team's page, which draws the header and starts the agent. It too needs the id as its key. */
export function MemberChatSurface({ conversation, ...props }: MemberChatSurfaceProps) {
  const { id } = conversation;
  const { info } = useConversationAssistantInfo(conversation);
  const backend = getConversationBackend(conversation, info?.backend) ?? DEFAULT_ACP_BACKEND;
  const context = useMemo(() => toContextValue(conversation, info), [conversation, info]);
  const agent = useMemo(() => createAgentState(id, { skipWarmup: true }), [id]);
  return (
    <ChatColumn context={context}>
      {context.hideSendBox ? (
        <MessageList isProcessing={false} emptySlot={props.emptySlot} />
      ) : (
        <LiveChat {...{ id, type: context.type, conversation, backend, agent }} {...props} />
      )}
    </ChatColumn>
  );
}

function toContextValue(conversation: Conversation, info: AssistantDisplayInfo | null): ConversationContextValue {
  const { id, type, extra } = conversation;
  const isReadOnly = isLegacyConversationType(type);
  return {
    conversation_id: id,
    type: type === 'kestrix' ? type : 'acp',
    workspace: extra.workspace,
    hideSendBox: isReadOnly,
    cron_job_id: getCronJobIdFromExtra(extra),
    loadedSkills: extra.skills,
    loadedMcpServers: extra.mcp_servers,
    loadedMcpStatuses: extra.mcp_statuses,
    assistantId: info?.assistantId,
    assistantAvatar: conversation.assistant?.avatar || info?.logo,
    forkCapability: isReadOnly ? undefined : conversation.fork_capability,
    promptCapability: conversation.prompt_capability,
  };
}

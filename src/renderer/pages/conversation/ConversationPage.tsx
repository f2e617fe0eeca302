import { useEffect, useEffectEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { Navigate, useLocation, useNavigate, useParams } from 'react-router';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { toast } from '../../base/kit/index.ts';
import { conversationPath, HOME_PATH, isOpen, teamPath } from '../../base/navigation/navigation.ts';
import type { GuidRouteState } from '../../base/navigation/route-state.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { ChatLayout } from '../../features/chat/ChatLayout.tsx';
import { ConversationChatSurface } from '../../features/chat/ConversationChatSurface.tsx';
import { takeQueuedTexts } from '../../features/command-queue/use-command-queue.ts';
import { checkAndUpdateTitle } from '../../features/composer/auto-title.ts';
import { takeDraftText } from '../../features/composer/drafts.ts';
import { conversationCacheKey, getConversationOrNull } from '../../state/conversations/conversation-cache.ts';
import { getConversationProjectId } from '../../state/conversations/conversation-list.ts';
import { setCurrentConversationId } from '../../state/conversations/current-conversation.ts';
import { getTeamIdFromExtra } from '../../state/conversations/team-id.ts';
import { earlyChats } from '../../state/messages/early-chat.ts';
import { usePreviewScope } from '../../state/preview-tabs/use-preview-scope.ts';
import { setCurrentProjectId } from '../../state/projects/current-project.ts';
import { useTeam } from '../../state/teams/team-cache.ts';

const MediaGenerationComposer = lazyView(
  () => import('../../features/media-composer/MediaGenerationComposer.tsx'),
  'MediaGenerationComposer',
);

export function ConversationPage() {
  const { t } = useTranslation();
  const { id = '' } = useParams();
  const {
    data: conversation,
    error,
    mutate,
  } = useSWR(conversationCacheKey(id), () => earlyChats.take(id, 'conversation') ?? getConversationOrNull(id));

  useEffect(() => {
    const subscriptions = [
      ipcBridge.realtime.reconnected.on(() => void mutate()),
      ipcBridge.conversation.listChanged.on(({ conversation_id, action }) => {
        if (conversation_id !== id) return;
        if (action === 'deleted') void mutate(null, { revalidate: false });
        else void mutate();
      }),
    ];
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  }, [id, mutate]);

  useEffect(() => {
    setCurrentConversationId(conversation?.id);
    return () => setCurrentConversationId(null);
  }, [conversation?.id]);

  // The list knows the project first, and the panel then keeps its place while the conversation loads.
  useEffect(() => {
    const listedProjectId = getConversationProjectId(id);
    if (listedProjectId !== undefined) setCurrentProjectId(listedProjectId);
  }, [id]);
  usePreviewScope(
    conversation ? { projectId: conversation.project_id, workspace: conversation.extra.workspace } : undefined,
  );

  const isUnnamed = conversation?.name === t('conversation.welcome.newConversation');
  useEffect(() => {
    if (isUnnamed) void checkAndUpdateTitle(id);
  }, [id, isUnnamed]);

  if (conversation?.extra.media_studio?.kind) {
    return (
      <ChatLayout
        key={id}
        conversation_id={id}
        title={conversation.name}
        workspaceEnabled={false}
        previewHosted={Boolean(conversation.project_id)}
      >
        <LazyBoundary>
          <MediaGenerationComposer kind={conversation.extra.media_studio.kind} conversationId={id} />
        </LazyBoundary>
      </ChatLayout>
    );
  }
  if (conversation) return <ChatOrItsTeam key={conversation.id} conversation={conversation} />;
  if (conversation === null) return <MissingConversation id={id} />;
  return error ? <FailedState error={error} onRetry={mutate} /> : <LoadingState />;
}

/** Notifications, search hits and scheduled runs lead here. A member's chat is shown where its team takes its messages. */
function ChatOrItsTeam({ conversation }: { conversation: Conversation }) {
  const { state } = useLocation();
  const teamId = getTeamIdFromExtra(conversation.extra);
  const { data: team, isLoading } = useTeam(teamId);
  if (isLoading) return <LoadingState />;
  if (!team || team.archived_at) return <ConversationChatSurface conversation={conversation} />;
  return <Navigate replace to={teamPath(team.id)} state={{ ...state, conversationId: conversation.id }} />;
}

function MissingConversation({ id }: { id: string }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const leave = useEffectEvent(() => {
    if (!isOpen(conversationPath(id))) return;
    toast.warning(t('conversation.notFound'), { key: 'conversation-not-found' });
    const prefillPrompt = [...takeQueuedTexts(id), takeDraftText(id)].filter(Boolean).join('\n\n');
    const state: GuidRouteState = { prefillPrompt, preservePrefillDraft: true };
    void navigate(HOME_PATH, { replace: true, state });
  });
  useEffect(() => leave(), []);
  return null;
}

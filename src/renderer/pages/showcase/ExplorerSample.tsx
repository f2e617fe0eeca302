import { useEffect } from 'react';
import useSWR from 'swr';
import { ConversationChatSurface } from '../../features/chat/ConversationChatSurface.tsx';
import { WorkspaceExplorerPanel } from '../../features/explorer/WorkspaceExplorerPanel.tsx';
import { PreviewSplit } from '../../features/preview/PreviewSplit.tsx';
import { conversationCacheKey, getConversationOrNull } from '../../state/conversations/conversation-cache.ts';
import { setCurrentConversationId } from '../../state/conversations/current-conversation.ts';
import styles from './TestShowcase.module.css';

/** No page of the product shows the explorer, so it runs here: alone, or beside a chat that it can add files to. */
export function ExplorerSample({ projectId, conversationId }: { projectId: string; conversationId: string | null }) {
  const { data: conversation } = useSWR(conversationId && conversationCacheKey(conversationId), () =>
    getConversationOrNull(conversationId ?? ''),
  );
  useEffect(() => {
    setCurrentConversationId(conversation?.id);
    return () => setCurrentConversationId(null);
  }, [conversation?.id]);

  return (
    <div className={styles.workspace}>
      <aside className={styles.explorer}>
        <WorkspaceExplorerPanel projectId={projectId} />
      </aside>
      {conversation ? (
        <ConversationChatSurface key={conversation.id} conversation={{ ...conversation, project_id: undefined }} />
      ) : (
        <PreviewSplit>{null}</PreviewSplit>
      )}
    </div>
  );
}

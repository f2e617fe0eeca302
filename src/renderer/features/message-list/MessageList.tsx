import { memo, type ReactNode, useRef, useState } from 'react';
import { useStore } from '../../base/react/store.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { FailedState } from '../../base/widgets/states.tsx';
import { useEventBusListener } from '../../state/events/event-bus.ts';
import { useOpenMessages } from '../../state/messages/context.ts';
import { ReadingAtEndContext } from '../markdown/contexts.ts';
import { createFollower } from './list/follower.ts';
import { ImageViewerGroup } from './list/ImageViewerGroup.tsx';
import { MessageListSkeleton } from './list/MessageListSkeleton.tsx';
import { RetryingNotice } from './list/RetryingNotice.tsx';
import { ScrollToBottomButton } from './list/ScrollToBottomButton.tsx';
import { type Display, useDisplayItems } from './list/use-display-items.ts';
import { VirtualList } from './list/VirtualList.tsx';
import styles from './MessageList.module.css';
import { MessageAnchorRail } from './rail/MessageAnchorRail.tsx';
import { SelectionReplyToolbar } from './selection/SelectionReplyToolbar.tsx';

interface MessageListProps {
  /** A turn is running. */
  isProcessing: boolean;
  /** Shown while there is nothing to list. */
  emptySlot?: ReactNode;
}

/**
 * The scrolling view of a conversation. It belongs inside `MessageStoreProvider` and `ConversationArtifactsProvider`,
 * and fills the free height of a flex column that has the class `CHAT_SURFACE_CONTAINER_CLASS`.
 */
export const MessageList = memo(function MessageList({ isProcessing, emptySlot }: MessageListProps) {
  const { conversationId, loader } = useOpenMessages();
  const { isLoading, loadError, hasMoreBefore } = useStore(loader.paging);
  const display = useDisplayItems(conversationId, isProcessing, hasMoreBefore);
  const list = useRef<HTMLDivElement>(null);
  const isMobile = useIsMobile();

  function renderContent(): ReactNode {
    if (display.items.length > 0)
      return <Messages key={conversationId} conversationId={conversationId} display={display} />;
    if (isLoading) return <MessageListSkeleton />;
    if (loadError) return <FailedState error={loadError} onRetry={loader.loadLatest} />;
    return isProcessing ? null : <div className={styles.empty}>{emptySlot}</div>;
  }

  return (
    <div ref={list} className={`${styles.list} conversation-messages`} data-measure-before-paint>
      {isProcessing && <RetryingNotice />}
      {renderContent()}
      {!isMobile && <SelectionReplyToolbar list={list} />}
    </div>
  );
});

function Messages({ conversationId, display }: { conversationId: string; display: Display }) {
  const [follower] = useState(createFollower);
  useEventBusListener('chat.message.sent', (id) => id === conversationId && follower.scrollToBottom('instant'));
  return (
    <>
      {/* Before the rows, of which only those near the view exist: who reads backwards finds the way to the others here. */}
      <MessageAnchorRail rows={display.rows} />
      <ImageViewerGroup>
        <ReadingAtEndContext value={follower.isFollowing}>
          <VirtualList display={display} follower={follower} />
        </ReadingAtEndContext>
      </ImageViewerGroup>
      <ScrollToBottomButton follower={follower} />
    </>
  );
}

import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useStore } from '../../../base/react/store.ts';
import { useOpenMessages } from '../../../state/messages/context.ts';
import { displayItemContains, displayItemKey } from '../../../state/messages/display-item.ts';
import { TaskCheckpointBanner } from '../artifacts/TaskCheckpointBanner.tsx';
import { getChatSurfaceWidthClass } from '../chat-surface.ts';
import { expectHeights } from './expected-heights.ts';
import type { Follower } from './follower.ts';
import { MessageItem } from './MessageItem.tsx';
import type { Display } from './use-display-items.ts';
import { useJump } from './use-jump.ts';
import styles from './VirtualList.module.css';
import { createViewport } from './viewport.ts';

export function VirtualList({
  display: { items, flagsOf, isWaiting },
  follower,
}: {
  display: Display;
  follower: Follower;
}) {
  const { t } = useTranslation();
  const { conversationId, loader } = useOpenMessages();
  const keys = useMemo(() => items.map(displayItemKey), [items]);
  const [viewport] = useState(() => createViewport(follower, expectHeights(items)));
  useStore(viewport.revision);
  const slice = viewport.sliceOf(keys);

  const scroller = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const drawnItems = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (!scroller.current || !content.current || !drawnItems.current) return;
    return viewport.attach(scroller.current, content.current, drawnItems.current);
  }, [viewport]);
  useLayoutEffect(() => viewport.onDrawn(keys, slice));

  // A page can fold wholly into the first activity group. The start is still in view then, and the next page is due.
  const isAtStart = slice.start === 0;
  const oldestCursor = useStore(loader.paging, (paging) => paging.oldestCursor);
  useEffect(() => {
    if (isAtStart && oldestCursor) void loader.loadPrevious();
  }, [loader, isAtStart, oldestCursor]);

  const jump = useJump();
  const reveal = useEffectEvent((rowId: string) => {
    const item = items.find((candidate) => displayItemContains(candidate, rowId));
    if (item) viewport.centre(displayItemKey(item));
  });
  useLayoutEffect(() => jump && reveal(jump.rowId), [jump]);

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls what has the focus
    <div ref={scroller} className={styles.scroller} tabIndex={0} data-testid="message-list-scroller">
      <div ref={content} className={styles.content}>
        <div className={styles.space} style={{ blockSize: slice.spaceBefore }} />
        <div ref={drawnItems}>
          {items.slice(slice.start, slice.end).map((item) => (
            <MessageItem
              key={displayItemKey(item)}
              item={item}
              highlightedMessageId={displayItemContains(item, jump?.rowId) ? jump?.rowId : undefined}
              onInspect={follower.stopFollowing}
              {...flagsOf(item)}
            />
          ))}
        </div>
        <div className={styles.space} style={{ blockSize: slice.spaceAfter }} />
        <div className={getChatSurfaceWidthClass()}>
          {isWaiting && (
            <div
              className={styles.waiting}
              role="status"
              aria-label={t('conversation.stream.activityRunning')}
              data-testid="reply-pending"
            />
          )}
          <TaskCheckpointBanner conversationId={conversationId} />
        </div>
      </div>
    </div>
  );
}

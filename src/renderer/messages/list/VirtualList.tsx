import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { Virtuoso, type VirtuosoHandle } from 'react-virtuoso';
import { useStore } from '../../utils/store.ts';
import { TaskCheckpointBanner } from '../artifacts/TaskCheckpointBanner.tsx';
import { CHAT_SURFACE_FLUID_CLASS } from '../chat-surface.ts';
import { displayItemContains, displayItemKey } from '../display-item.ts';
import { useOpenMessages } from '../store/context.ts';
import { FIRST_ITEM_INDEX_BASE, nextFirstIndex } from './first-index.ts';
import type { Follower } from './follower.ts';
import { MessageItem } from './MessageItem.tsx';
import type { Display } from './use-display-items.ts';
import { useJump } from './use-jump.ts';
import styles from './VirtualList.module.css';

const LIST_OVERSCAN_PX = 300;
const TYPICAL_ITEM_HEIGHT_PX = 80;
const LAST_ITEM = { index: 'LAST', align: 'end' } as const;
const EDGES = { Header: MessageListHeader, Footer: MessageListFooter };

export function VirtualList({ display, follower }: { display: Display; follower: Follower }) {
  const { items, flagsOf } = display;
  const { conversationId, loader } = useOpenMessages();
  const list = useRef<VirtuosoHandle>(null);
  const [scroller, setScroller] = useState<HTMLElement | Window | null>(null);
  const keys = useMemo(() => items.map(displayItemKey), [items]);
  const firstIndex = useFirstIndex(keys);

  useLayoutEffect(() => {
    if (scroller instanceof HTMLElement) return follower.attach(scroller, scroller.firstElementChild?.children ?? []);
  }, [follower, scroller]);

  // A page can fold wholly into the first activity group. The start is still in view then, and the next page is due.
  const [reachedIndex, setReachedIndex] = useState<number>();
  const oldestCursor = useStore(loader.paging, (paging) => paging.oldestCursor);
  useEffect(() => {
    if (oldestCursor && reachedIndex === firstIndex) void loader.loadPrevious();
  }, [loader, oldestCursor, reachedIndex, firstIndex]);

  const shownItems = useRef(items);
  useLayoutEffect(() => {
    shownItems.current = items;
  }, [items]);

  const highlightId = useJump(async (rowId, signal) => {
    await waitForLayout();
    const index = shownItems.current.findIndex((item) => displayItemContains(item, rowId));
    if (index < 0 || signal.aborted) return;
    follower.stopFollowing();
    list.current?.scrollToIndex({ index, align: 'center' });
  });

  return (
    <Virtuoso
      ref={list}
      scrollerRef={setScroller}
      className={styles.scroller}
      data-testid="message-list-scroller"
      data={items}
      firstItemIndex={firstIndex}
      initialTopMostItemIndex={LAST_ITEM}
      defaultItemHeight={TYPICAL_ITEM_HEIGHT_PX}
      increaseViewportBy={LIST_OVERSCAN_PX}
      skipAnimationFrameInResizeObserver
      components={EDGES}
      rangeChanged={({ startIndex }) => setReachedIndex(startIndex === firstIndex ? startIndex : undefined)}
      computeItemKey={(_index, item) => displayItemKey(item)}
      itemContent={(_index, item) => (
        <div className={styles.lane}>
          <MessageItem
            item={item}
            conversationId={conversationId}
            highlightedMessageId={displayItemContains(item, highlightId) ? highlightId : undefined}
            onInspect={follower.stopFollowing}
            {...flagsOf(item)}
          />
        </div>
      )}
    />
  );
}

function MessageListHeader() {
  return <div className={styles.header} />;
}

function MessageListFooter() {
  const { conversationId } = useOpenMessages();
  return (
    <div className={styles.footer}>
      <div className={CHAT_SURFACE_FLUID_CLASS}>
        <TaskCheckpointBanner conversationId={conversationId} />
      </div>
    </div>
  );
}

function useFirstIndex(keys: string[]): number {
  const [known, setKnown] = useState({ keys, index: FIRST_ITEM_INDEX_BASE });
  if (known.keys === keys) return known.index;
  const index = nextFirstIndex(known.index, known.keys, keys);
  setKnown({ keys, index });
  return index;
}

/** The list takes some frames to make up for rows put in front, and would undo a scroll made meanwhile. */
async function waitForLayout(): Promise<void> {
  for (let frame = 0; frame < 4; frame += 1) await new Promise(requestAnimationFrame);
}

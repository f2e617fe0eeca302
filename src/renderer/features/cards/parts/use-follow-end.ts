import { type UIEvent, useLayoutEffect, useRef } from 'react';

const NEAR_END_PX = 24;

/** Props for a scrolling box that stays at its end while it is drawn anew, until the reader scrolls up. */
export function useFollowEnd<Box extends HTMLElement>(isFollowing: boolean) {
  const ref = useRef<Box>(null);
  const hasScrolledUp = useRef(false);

  useLayoutEffect(() => {
    if (isFollowing && !hasScrolledUp.current && ref.current) ref.current.scrollTop = ref.current.scrollHeight;
  });

  function onScroll({ currentTarget: box }: UIEvent<Box>): void {
    hasScrolledUp.current = box.scrollHeight - box.scrollTop - box.clientHeight >= NEAR_END_PX;
  }

  return { ref, onScroll };
}

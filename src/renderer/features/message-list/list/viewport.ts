import { createStore } from '../../../base/react/store.ts';
import type { Follower } from './follower.ts';
import {
  type Anchor,
  anchorsInView,
  type Layout,
  layOut,
  type Slice,
  shiftOf,
  sliceAround,
  topCentring,
  totalHeight,
} from './layout.ts';

/**
 * Decides which items of a long list are drawn, and keeps those on screen in place while others come, go or turn out
 * higher than assumed. Every correction is made before the browser paints: react-virtuoso, which serves lists of even
 * rows well, jumped by hundreds of pixels when scrolling up through items as uneven as messages.
 */
export function createViewport(follower: Follower, expectedHeights: ReadonlyMap<string, number>) {
  const heights = new Map(expectedHeights);
  /** Rises when other items should be drawn than are. */
  const revision = createStore(0);
  let elements: { scroller: HTMLElement; items: HTMLElement } | undefined;
  let drawn: { keys: readonly string[]; start: number; end: number } = { keys: [], start: 0, end: 0 };
  let view = { top: 0, height: innerHeight };
  let anchors: Anchor[] = [];
  let jumpKey: string | undefined;
  let latest: Layout | undefined;

  /** Asked several times a frame while a reply grows, for thousands of items. */
  function layoutOf(keys: readonly string[]): Layout {
    if (latest?.keys !== keys) latest = layOut(keys, heights);
    return latest;
  }

  function wantedTop(layout: Layout): number {
    const jumpIndex = jumpKey === undefined ? -1 : layout.keys.indexOf(jumpKey);
    if (jumpIndex >= 0) return topCentring(layout, jumpIndex, view.height);
    return follower.isFollowing() ? totalHeight(layout) - view.height : view.top + shiftOf(layout, anchors);
  }

  function endJump(): void {
    jumpKey = undefined;
  }

  function sliceOf(keys: readonly string[]): Slice {
    const layout = layoutOf(keys);
    return sliceAround(layout, wantedTop(layout), view.height);
  }

  /**
   * The item that is held in place stays the same while it is in view. Its successor is one that begins in view: an
   * item that has just come in above may not have its full height yet, and must not push away those seen so far.
   */
  function noteView(heldKey = jumpKey ?? anchors.find(({ key }) => drawn.keys.includes(key))?.key): void {
    if (!elements) return;
    view = { top: elements.scroller.scrollTop, height: elements.scroller.clientHeight };
    anchors = anchorsInView(layoutOf(drawn.keys), view.top, view.height);
    const rank = ({ key, top }: Anchor) => (key === heldKey ? 0 : top >= view.top ? 1 : 2);
    anchors.sort((a, b) => rank(a) - rank(b));
    const { start, end } = sliceOf(drawn.keys);
    if (start !== drawn.start || end !== drawn.end) revision.update((count) => count + 1);
  }

  function settle(): void {
    // A list that is not displayed measures nothing but zeros.
    if (!elements?.scroller.clientHeight) return;
    const { scroller, items } = elements;
    for (const [at, key] of drawn.keys.slice(drawn.start, drawn.end).entries()) {
      const height = items.children[at]?.getBoundingClientRect().height ?? 0;
      if (heights.get(key) === height) continue;
      heights.set(key, height);
      latest = undefined;
    }
    const top = wantedTop(layoutOf(drawn.keys));
    // Mostly the browser's scroll anchoring has done this already, and unlike us it does not cut a glide short.
    const isOff = Math.abs(top - view.top) >= 1 && Math.abs(top - scroller.scrollTop) >= 1;
    if (isOff && !follower.isFollowing()) scroller.scrollTop = top;
    follower.followTail();
    noteView();
  }

  /** What the user unfolds stays under the pointer, and opens downwards. */
  function holdClickedItem(event: Event): void {
    const at = [...(elements?.items.children ?? [])].findIndex((item) => event.composedPath().includes(item));
    if (at >= 0) noteView(drawn.keys[drawn.start + at]);
  }

  /** `items` holds one element for each drawn item; `content` is all that scrolls. Gives the function that lets go. */
  function attach(scroller: HTMLElement, content: HTMLElement, items: HTMLElement): () => void {
    elements = { scroller, items };
    const detachFollower = follower.attach(scroller);
    const onScroll = () => noteView();
    scroller.addEventListener('scroll', onScroll, { passive: true });
    items.addEventListener('click', holdClickedItem);
    const observer = new ResizeObserver(settle);
    observer.observe(scroller);
    observer.observe(content);

    return () => {
      observer.disconnect();
      scroller.removeEventListener('scroll', onScroll);
      items.removeEventListener('click', holdClickedItem);
      detachFollower();
      elements = undefined;
    };
  }

  return {
    revision,
    sliceOf,
    attach,
    /** To be called after each drawing, before it is painted. */
    onDrawn(keys: readonly string[], { start, end }: Slice): void {
      drawn = { keys, start, end };
      settle();
    },
    centre(key: string): void {
      follower.stopFollowing();
      jumpKey = key;
      // Cards fill in their content after they are first drawn, so the item is held in the middle until a paint.
      requestAnimationFrame(() => requestAnimationFrame(endJump));
      revision.update((count) => count + 1);
    },
  };
}

import { createStore } from '../../../base/react/store.ts';
import { findSelection } from '../selection/selection.ts';

const FOLLOW_BOTTOM_THRESHOLD_PX = 80;
/** Scroll positions are fractions at most zoom levels, heights are not. */
const ROUNDING_PX = 2;
const UPWARD_KEYS = ['ArrowUp', 'PageUp', 'Home'];
/** The second half of a double click comes within half a second. */
const RELEASE_DELAY_MS = 500;
/** For what a movement of the view is put down to. */
const JUST_NOW_MS = 1_000;
const KEY_TAKERS = 'input, textarea, button, [role="button"], [contenteditable="true"]';

export type Follower = ReturnType<typeof createFollower>;

/** Holds a scroller at its bottom while its content grows, until the user scrolls away. */
export function createFollower() {
  /** The view has left the bottom, and is not on its way back. */
  const isAway = createStore(false);
  let scroller: HTMLElement | undefined;
  let isFollowing = true;
  let isHeld = false;
  let releaseTimer: number | undefined;
  let last = { top: 0, height: 0 };
  let resizedAt = Number.NEGATIVE_INFINITY;
  let handledAt = Number.NEGATIVE_INFINITY;

  const distanceToBottom = () => (scroller ? scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight : 0);

  const wasJustNow = (time: number) => performance.now() - time < JUST_NOW_MS;
  const noteHand = () => {
    handledAt = performance.now();
  };

  function notePosition(): void {
    if (scroller && scroller.scrollHeight !== last.height) resizedAt = performance.now();
    if (scroller) last = { top: scroller.scrollTop, height: scroller.scrollHeight };
    isAway.set(!isFollowing && distanceToBottom() > FOLLOW_BOTTOM_THRESHOLD_PX);
  }

  /** To be called whenever the content or the scroller has changed its size. */
  function followTail(): void {
    if (!scroller) return;
    if (scroller.scrollHeight <= scroller.clientHeight) isFollowing = true;
    if (isFollowing) scroller.scrollTop = scroller.scrollHeight;
    notePosition();
  }

  function stopFollowing(): void {
    isFollowing = false;
    isHeld = false;
  }

  function scrollToBottom(behavior: ScrollBehavior): void {
    isFollowing = true;
    scroller?.scrollTo({ top: scroller.scrollHeight, behavior });
    notePosition();
  }

  /** The scroll bar and a finger announce themselves by nothing but the movement. */
  function onScroll(): void {
    if (!scroller) return;
    const distance = distanceToBottom();
    const isUpward = scroller.scrollTop < last.top && distance > ROUNDING_PX;
    if (isUpward && hasSlipped(scroller, distance)) {
      followTail();
      return;
    }
    if (isUpward && scroller.scrollHeight >= last.height) stopFollowing();
    if (scroller.scrollTop > last.top && distance <= FOLLOW_BOTTOM_THRESHOLD_PX) isFollowing = true;
    notePosition();
  }

  /**
   * While a formula or diagram takes the place of its source, WebKit, which does not anchor what is in view, moves it up
   * and leaves it there. In other browsers it is the person, who may have searched in the page or clicked the wheel.
   */
  function hasSlipped({ scrollHeight, clientHeight }: HTMLElement, distance: number): boolean {
    if (CSS.supports('overflow-anchor', 'auto')) return false;
    const isChanging = scrollHeight !== last.height || wasJustNow(resizedAt);
    return isFollowing && isChanging && distance < clientHeight && !wasJustNow(handledAt);
  }

  /** Wheel and keys start a glide, which the next piece of text would cut off before it has moved anything. */
  function onWheel({ ctrlKey, shiftKey, defaultPrevented, deltaY }: WheelEvent): void {
    if (ctrlKey || shiftKey || defaultPrevented) return;
    if (deltaY < 0 && last.top > 0) stopFollowing();
    // A fast stream moves the bottom away before the glide gets there, so what counts is where it is heading.
    if (deltaY > 0 && distanceToBottom() <= Math.max(deltaY, FOLLOW_BOTTOM_THRESHOLD_PX)) isFollowing = true;
  }

  function onKeyDown({ key, shiftKey, defaultPrevented, target }: KeyboardEvent): void {
    if (defaultPrevented || !(target instanceof Element) || target.closest(KEY_TAKERS)) return;
    if (UPWARD_KEYS.includes(key) || (key === ' ' && shiftKey)) stopFollowing();
    if (key === 'End') scrollToBottom('instant');
  }

  /** What is clicked, or selected with the mouse, must not run away under the pointer. */
  function hold({ button, pointerType }: PointerEvent): void {
    if (button !== 0 || pointerType !== 'mouse') return;
    clearTimeout(releaseTimer);
    isHeld ||= isFollowing;
    isFollowing = false;
  }

  function release(event: PointerEvent): void {
    if (findSelection(event.composedPath()[0])?.toString().trim()) isHeld = false;
    if (!isHeld) return;
    releaseTimer = window.setTimeout(() => {
      isFollowing ||= isHeld;
      isHeld = false;
      followTail();
    }, RELEASE_DELAY_MS);
  }

  /** Gives the function that lets go of the element. */
  function attach(element: HTMLElement): () => void {
    scroller = element;
    const listening = new AbortController();
    const options = { signal: listening.signal, passive: true };
    element.addEventListener('scroll', onScroll, options);
    element.addEventListener('wheel', onWheel, options);
    element.addEventListener('keydown', onKeyDown, options);
    for (const type of ['keydown', 'touchmove']) element.addEventListener(type, noteHand, options);
    element.addEventListener('pointerdown', hold, options);
    window.addEventListener('pointerup', release, options);
    window.addEventListener('pointercancel', release, options);

    return () => {
      listening.abort();
      scroller = undefined;
    };
  }

  return { isAway, isFollowing: () => isFollowing, attach, followTail, stopFollowing, scrollToBottom };
}

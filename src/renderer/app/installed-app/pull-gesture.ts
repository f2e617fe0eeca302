import { findScroller } from '../../base/viewport/scroller.ts';

const PULL_DISTANCE_PX = 70;

/** Calls back when one finger has pulled the page down from its top. */
export function watchPull(onPull: () => void, signal: AbortSignal): void {
  const surface = document.querySelector<HTMLElement>('.layout-content') ?? document.documentElement;
  const options = { passive: true, signal };
  let pull: { startY: number; distance: number } | undefined;

  function begin({ touches, target }: TouchEvent): void {
    const finger = touches.length === 1 ? touches[0] : undefined;
    const mayPull = finger && target instanceof Element && !isEditable(target) && isAtTop(surface, target);
    pull = mayPull ? { startY: finger.clientY, distance: 0 } : undefined;
  }

  function move({ touches }: TouchEvent): void {
    if (pull && touches[0]) pull.distance = touches[0].clientY - pull.startY;
  }

  function end({ type }: TouchEvent): void {
    if (type === 'touchend' && pull && pull.distance >= PULL_DISTANCE_PX) onPull();
    pull = undefined;
  }

  surface.addEventListener('touchstart', begin, options);
  surface.addEventListener('touchmove', move, options);
  surface.addEventListener('touchend', end, options);
  surface.addEventListener('touchcancel', end, options);
}

function isEditable(element: Element): boolean {
  return element.matches('input, textarea') || (element instanceof HTMLElement && element.isContentEditable);
}

function isAtTop(surface: Element, touched: Element): boolean {
  const scrollers = [document.scrollingElement, surface, findScroller(touched)];
  return Math.max(scrollY, ...scrollers.map((scroller) => scroller?.scrollTop ?? 0)) <= 0;
}

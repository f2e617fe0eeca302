/*
 * Tells views how much width they have and whether to use the phone layout. The window's size is
 * read afresh at each resize event, while a single element is measured by its own observer.
 */
import { useLayoutEffect, useRef, useState, useSyncExternalStore } from 'react';
import { watchMediaQuery } from '../platform/media-query.ts';
import { isDesktopApp } from '../platform/platform.ts';

const MOBILE_BREAKPOINT_PX = 768;
const TOUCH_BREAKPOINT_PX = 1024;

const touchQuery = watchMediaQuery('(hover: none), (pointer: coarse)');

export function isMobileViewport(): boolean {
  // The desktop app never counts as a touch browser, even on a touch screen. At 900 px a touch
  // browser is mobile, and the app is not.
  const isTouchBrowser = !isDesktopApp() && (touchQuery.get() || navigator.maxTouchPoints > 0);
  return window.innerWidth < (isTouchBrowser ? TOUCH_BREAKPOINT_PX : MOBILE_BREAKPOINT_PX);
}

export function useIsMobileViewport(): boolean {
  // The snapshot is a boolean, so a resize draws the component again only when it crosses the
  // breakpoint.
  return useSyncExternalStore(onResize, isMobileViewport);
}

export function useWindowWidth(): number {
  return useSyncExternalStore(onResize, () => window.innerWidth);
}

/** The width of the element that gets `containerRef`; the window's until that is mounted. */
export function useContainerWidth() {
  const containerRef = useRef<HTMLDivElement>(null);
  const [containerWidth, setContainerWidth] = useState(window.innerWidth);
  useLayoutEffect(() => {
    const container = containerRef.current;
    if (!container) return;
    const measure = () => setContainerWidth(container.clientWidth);
    const observer = new ResizeObserver(measure);
    // Measured inside the layout effect, so the element's own width replaces the window's before
    // the browser paints.
    measure();
    observer.observe(container);
    return () => observer.disconnect();
  }, []);
  return { containerRef, containerWidth };
}

function onResize(listener: () => void): () => void {
  window.addEventListener('resize', listener);
  return () => window.removeEventListener('resize', listener);
}

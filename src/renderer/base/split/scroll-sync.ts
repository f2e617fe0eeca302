import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';

/** Two columns that scroll together. Each has a box, whose attribute tells it how far down to be. */

export type ScrollBox = RefObject<HTMLDivElement | null>;
export type ScrollReport = (scrollTop: number, scrollHeight: number, clientHeight: number) => void;

/** What a view takes to be one of the columns. */
export interface ScrollSyncProps {
  containerRef?: ScrollBox;
  onScroll?: ScrollReport;
}

const TARGET_ATTRIBUTE = 'data-target-scroll-percent';

export function useEditorPreviewScrollSync(): { editor: ScrollSyncProps; preview: ScrollSyncProps } {
  const editorBox = useRef<HTMLDivElement>(null);
  const previewBox = useRef<HTMLDivElement>(null);
  /** The box that has just been moved, whose own report is only the echo. */
  const moved = useRef<ScrollBox>(undefined);
  const release = useRef(0);

  function lead(own: ScrollBox, other: ScrollBox): ScrollSyncProps {
    const onScroll: ScrollReport = (scrollTop, scrollHeight, clientHeight) => {
      if (moved.current === own) return;
      moved.current = other;
      other.current?.setAttribute(TARGET_ATTRIBUTE, String(scrollTop / (scrollHeight - clientHeight || 1)));
      // The echo comes with the next frame, and a report may itself come just ahead of this frame's callbacks.
      cancelAnimationFrame(release.current);
      release.current = requestAnimationFrame(() => {
        release.current = requestAnimationFrame(() => {
          moved.current = undefined;
        });
      });
    };
    return { containerRef: own, onScroll };
  }
  return { editor: lead(editorBox, previewBox), preview: lead(previewBox, editorBox) };
}

/** Hears the fraction of its range that the box's content is to be scrolled to. */
export function useScrollPercentObserver(box: ScrollBox, listener: (fraction: number) => void): void {
  const onFraction = useEffectEvent(listener);
  useEffect(() => {
    const element = box.current;
    if (!element) return;
    const observer = new MutationObserver(() => {
      const fraction = Number.parseFloat(element.getAttribute(TARGET_ATTRIBUTE) ?? '');
      if (!Number.isNaN(fraction)) onFraction(fraction);
    });
    observer.observe(element, { attributeFilter: [TARGET_ATTRIBUTE] });
    return () => observer.disconnect();
  }, [box]);
}

/** For a box that scrolls itself. */
export function useFollowScrollPercent(box: ScrollBox): void {
  useScrollPercentObserver(box, (fraction) => scrollToFraction(box.current, fraction));
}

export function scrollToFraction(scroller: Element | null | undefined, fraction: number): void {
  scroller?.scrollTo({ top: fraction * (scroller.scrollHeight - scroller.clientHeight), behavior: 'instant' });
}

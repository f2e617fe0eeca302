import { type RefObject, useEffect, useLayoutEffect } from 'react';

/** Safari and older versions of Firefox can't let a text area grow with its text (`field-sizing`). */
const GROWS_BY_ITSELF = CSS.supports('field-sizing', 'content');

/** Gives a text area the height of its text where the browser doesn't. Its limits stay those of its style. */
export function useOwnHeight(areaRef: RefObject<HTMLTextAreaElement | null>, value: unknown): void {
  useLayoutEffect(() => {
    if (!GROWS_BY_ITSELF && areaRef.current) fit(areaRef.current);
  }, [areaRef, value]);

  useEffect(() => {
    const area = areaRef.current;
    if (GROWS_BY_ITSELF || !area) return;
    // A narrower line has room for fewer words.
    const observer = new ResizeObserver(() => fit(area));
    observer.observe(area);
    return () => observer.disconnect();
  }, [areaRef]);
}

function fit(area: HTMLTextAreaElement): void {
  area.style.blockSize = 'auto';
  area.style.blockSize = `${area.scrollHeight}px`;
}

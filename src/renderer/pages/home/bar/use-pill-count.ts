import { type RefObject, useLayoutEffect, useState } from 'react';
import { pillLimitForWidth } from './bar-layout.ts';

export const LABEL_MAX_WIDTH_PX = 180;

/** How many pills the bar's width allows (`limit`), and how many of them fit with their whole labels (`count`). */
export function usePillCount(bar: RefObject<HTMLElement | null>, contentKey: string) {
  const [widthPx, setWidthPx] = useState(window.innerWidth);
  useLayoutEffect(() => {
    const element = bar.current;
    if (!element) return;
    const measure = () => setWidthPx(element.clientWidth);
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    measure();
    return () => observer.disconnect();
  }, [bar]);

  const limit = pillLimitForWidth(widthPx);
  const key = `${widthPx} ${contentKey}`;
  const [fitted, setFitted] = useState({ key, count: limit });
  const count = fitted.key === key ? fitted.count : limit;
  useLayoutEffect(() => {
    if (count > 1 && bar.current && hasTruncatedAssistantLabel(bar.current)) setFitted({ key, count: count - 1 });
  }, [bar, key, count]);
  return { limit, count };
}

/** A label at its greatest width does not count: fewer pills would show no more of it. */
function hasTruncatedAssistantLabel(bar: HTMLElement): boolean {
  return [...bar.querySelectorAll('[data-pills] [data-label]')].some(
    ({ scrollWidth, clientWidth }) => Math.min(scrollWidth, LABEL_MAX_WIDTH_PX) > clientWidth + 1,
  );
}

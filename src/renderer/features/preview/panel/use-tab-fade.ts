import { useLayoutEffect, useRef, useState } from 'react';

const TAB_SCROLL_EDGE_TOLERANCE_PX = 2;

/** Whether tabs lie hidden beyond the start and the end of the strip. */
export function useTabFadeState() {
  const stripRef = useRef<HTMLDivElement>(null);
  const [fadesStart, setFadesStart] = useState(false);
  const [fadesEnd, setFadesEnd] = useState(false);

  // After every render, since a title changes the width too.
  useLayoutEffect(() => {
    const strip = stripRef.current;
    if (!strip) return;
    const measure = () => {
      const hidden = strip.scrollWidth - strip.clientWidth;
      const scrolled = Math.abs(strip.scrollLeft);
      setFadesStart(hidden > 1 && scrolled > TAB_SCROLL_EDGE_TOLERANCE_PX);
      setFadesEnd(hidden > 1 && scrolled < hidden - TAB_SCROLL_EDGE_TOLERANCE_PX);
    };
    // It also reports once when it begins to observe.
    const observer = new ResizeObserver(measure);
    observer.observe(strip);
    strip.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      strip.removeEventListener('scroll', measure);
    };
  });
  return { stripRef, fadesStart, fadesEnd };
}

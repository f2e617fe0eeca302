import { type RefObject, useEffect, useState } from 'react';

const NEAR_EDGE_PX = 10;

/** Whether a row that scrolls sideways hides something before and after what it shows. */
export function useScrollEdges(ref: RefObject<HTMLElement | null>, itemCount: number) {
  const [hasBefore, setBefore] = useState(false);
  const [hasAfter, setAfter] = useState(false);

  useEffect(() => {
    const row = ref.current;
    if (!row || itemCount === 0) return;
    const measure = () => {
      // Right-to-left rows count downwards from zero.
      const scrolledPx = Math.abs(row.scrollLeft);
      setBefore(scrolledPx > NEAR_EDGE_PX);
      setAfter(row.scrollWidth - row.clientWidth - scrolledPx > NEAR_EDGE_PX);
    };
    const observer = new ResizeObserver(measure);
    observer.observe(row);
    row.addEventListener('scroll', measure, { passive: true });
    return () => {
      observer.disconnect();
      row.removeEventListener('scroll', measure);
    };
  }, [ref, itemCount]);

  return { hasBefore, hasAfter };
}

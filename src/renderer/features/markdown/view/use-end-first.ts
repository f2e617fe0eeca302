import { startTransition, use, useEffect, useState } from 'react';
import { ReadingAtEndContext } from '../contexts.ts';

const SECTIONS_AT_ONCE = 2;

/**
 * How many sections to leave out at the beginning, for now. For a reader at the end of a long text that end is drawn
 * first, and the rest is put above it in steps that keep no key or click waiting.
 */
export function useEndFirst(sectionCount: number): number {
  const isReadingAtEnd = use(ReadingAtEndContext);
  const [leftOut, setLeftOut] = useState(() => (isReadingAtEnd() ? sectionCount - SECTIONS_AT_ONCE : 0));

  useEffect(() => {
    if (leftOut <= 0) return;
    const frame = requestAnimationFrame(() => startTransition(() => setLeftOut(leftOut - SECTIONS_AT_ONCE)));
    return () => cancelAnimationFrame(frame);
  }, [leftOut]);

  return Math.min(leftOut, sectionCount - SECTIONS_AT_ONCE);
}

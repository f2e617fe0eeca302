import { useEffect, useRef, useState } from 'react';

const LOAD_INTERVAL_MS = 250;

/** The latest value, but no more often than a page can load. */
export function usePaced<Value>(value: Value): Value {
  const [paced, setPaced] = useState(value);
  const passedAt = useRef(0);
  useEffect(() => {
    const pass = () => {
      passedAt.current = performance.now();
      setPaced(value);
    };
    const timer = setTimeout(pass, passedAt.current + LOAD_INTERVAL_MS - performance.now());
    return () => clearTimeout(timer);
  }, [value]);
  return paced;
}

import { useState } from 'react';

/**
 * For a value that its buttons change. A screen reader says it while they are in use, and neither when the page opens
 * nor when the value follows another one.
 */
export function useSpokenValue() {
  const [isInUse, setInUse] = useState(false);
  return {
    buttonsProps: { onFocus: () => setInUse(true), onBlur: () => setInUse(false) },
    valueProps: { 'aria-live': isInUse ? 'polite' : 'off' } as const,
  };
}

import { useEffect, useEffectEvent } from 'react';

/** Hears the keys pressed anywhere in the window, after the focused element had its turn. */
export function useKeyDown(isEnabled: boolean, listener: (event: KeyboardEvent) => void): void {
  const onKeyDown = useEffectEvent(listener);
  useEffect(() => {
    if (!isEnabled) return;
    const listening = new AbortController();
    window.addEventListener('keydown', (event) => onKeyDown(event), { signal: listening.signal });
    return () => listening.abort();
  }, [isEnabled]);
}

import { useEffect } from 'react';
import { useKeyDown } from './use-key-down.ts';

const FRESH_MS = 10_000;

let typed = '';
let typedAt = 0;

/** Gathers what is typed while no text has the focus, as after a click on a chat whose composer is yet to come. */
export function useTypedAhead(): void {
  useKeyDown(true, gather);
  useEffect(() => {
    const listening = new AbortController();
    window.addEventListener('pointerdown', takeTypedAhead, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, []);
}

/** For the text that takes the focus by itself. */
export function takeTypedAhead(): string {
  const taken = Date.now() - typedAt < FRESH_MS ? typed : '';
  typed = '';
  return taken;
}

function gather(event: KeyboardEvent): void {
  const { key, target } = event;
  // In a menu or a tree letters find an entry.
  const isIdle = target instanceof Element && target.matches('body, a:not([role]), button:not([role])');
  if (!isIdle || event.defaultPrevented) return;
  const isCommand = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');
  const isLetter = [...key].length === 1 && !isCommand;
  if (!isLetter && key !== 'Backspace') return;
  const before = takeTypedAhead();
  if (key === ' ') {
    // Alone it presses the button; among words it must not press it once more.
    if (!before) return;
    event.preventDefault();
  }
  typed = isLetter ? before + key : before.slice(0, -1);
  typedAt = Date.now();
}

import { useEffect } from 'react';
import { isDialogOpen } from './dialogs.ts';
import { useKeyDown } from './use-key-down.ts';

const FRESH_MS = 10_000;
/** So long after a letter, a blank parts two words. */
const WORD_MS = 1_000;
/** These have a use for keys of their own. A title that is being stored has none, nor has a file that is only shown. */
const TAKES_KEYS =
  'a, button, summary, input:not([readonly]), textarea, select, canvas, iframe, [role]:not([aria-readonly="true"])';

let typed = '';
/** When the last letter came. Blanks don't count: one after the other, they scroll. */
let typedAt = 0;
let fieldAwaitedAt = 0;

/** What is typed from now on waits for the field of a view that is on its way. Call what it returns when none comes. */
export function awaitField(): () => void {
  fieldAwaitedAt = Date.now();
  return () => {
    fieldAwaitedAt = 0;
  };
}

/**
 * Keys that nothing takes belong to the page's own text, which `callText` asks for. While that is yet to come, as after a
 * click on a chat, they wait for it, or for whichever field takes the focus by itself.
 */
export function useTypedAhead(callText: () => unknown): void {
  useKeyDown(true, (event) => {
    if (!gather(event)) return;
    // The text has the focus before the browser would put the letter there, too.
    event.preventDefault();
    if (Date.now() - fieldAwaitedAt > FRESH_MS && !isDialogOpen()) callText();
  });
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    // What has found no text by the time of a click was not meant for the field that is clicked.
    window.addEventListener('pointerdown', takeTypedAhead, { capture: true, signal });
    window.addEventListener('focusin', handOver, { signal });
    return () => listening.abort();
  }, []);
}

/** Only a real keyboard types without a text, also where the window is as narrow as a phone. */
export const isTypedAhead = (): boolean => typed !== '' && Date.now() - typedAt < FRESH_MS;

/** What is typed now would go into the page's own text, though nobody has put a caret there. */
export const isKeyboardFree = (): boolean => !document.activeElement?.matches(TAKES_KEYS);

/** For a text that keeps its own state and takes the focus by itself. */
export function takeTypedAhead(): string {
  const taken = isTypedAhead() ? typed : '';
  typed = '';
  return taken;
}

function handOver({ target: field }: FocusEvent): void {
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return;
  fieldAwaitedAt = 0;
  if (!typed) return;
  // The composers, which add to a draft that may not be drawn yet, come first.
  queueMicrotask(() => {
    const early = document.activeElement === field && takeTypedAhead();
    // The only way that a field takes for typing, with its selection replaced and undo.
    if (early) document.execCommand('insertText', false, early);
  });
}

/** Answers whether the key is one that is typed, and that nothing else takes. */
function gather(event: KeyboardEvent): boolean {
  const { key, target, defaultPrevented } = event;
  const isCommand = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');
  if (isCommand || defaultPrevented || !(target instanceof Element)) return false;
  if (target.matches(TAKES_KEYS)) {
    // That text may be gone by the next key, as when a new chat takes the place of the home page.
    if (!typed && target.matches('textarea') && [...key].length === 1 && key.trim()) typedAt = Date.now();
    return false;
  }
  const letter = key === 'Enter' ? '\n' : key;
  const isLetter = [...letter].length === 1;
  const isInText = letter === ' ' && Date.now() - typedAt < WORD_MS;
  // Alone, a blank scrolls.
  if (!isTypedAhead() && !isInText && !(isLetter && letter.trim())) return false;
  if (!isLetter && key !== 'Backspace') return false;
  const before = takeTypedAhead();
  typed = isLetter ? before + letter : before.slice(0, -1);
  if (letter.trim()) typedAt = Date.now();
  return true;
}

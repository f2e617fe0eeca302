import { useEffect, useEffectEvent } from 'react';
import { isDialogOpen } from './dialogs.ts';
import { useKeyDown } from './use-key-down.ts';

const FRESH_MS = 10_000;
/** What a click has opened may still bring a field of its own. */
const CALL_AFTER_MS = 1_000;
/**
 * These take text, or find an entry by its letters. Whatever else has the focus takes none, such as a reply after a
 * click, or a title that is being stored.
 */
const TAKES_LETTERS = [
  'input:not([type="checkbox"], [type="radio"], [readonly])',
  'textarea, select, canvas, [contenteditable="true"]',
  '[role^="menu"], [role^="tree"], [role="listbox"], [role$="dialog"]',
].join();
/** Another chat may come after a click on one of these, or a view with a text of its own. */
const LEADS_ON = 'a, button, label, summary';
const MODIFIERS = new Set(['Control', 'Meta', 'Alt']);

let typed = '';
let typedAt = 0;
let fieldAwaitedAt = 0;
let isCallDue = false;
let mayLeadOn = true;

/** What is typed from now on waits for the field of a view that is on its way. Call what it returns when none comes. */
export function awaitField(): () => void {
  fieldAwaitedAt = Date.now();
  return () => {
    fieldAwaitedAt = 0;
  };
}

/**
 * Gathers what is typed while no text has the focus, as after a click on a chat whose composer is yet to come, and
 * puts it into the first field that takes the focus by itself. When none comes, `callText` asks the page's own text.
 */
export function useTypedAhead(callText: () => unknown): void {
  const call = useEffectEvent(() => {
    isCallDue = false;
    if (typed && Date.now() - fieldAwaitedAt > FRESH_MS && !isDialogOpen()) callText();
  });
  useKeyDown(true, (event) => {
    // The words are in their text before the rest of a shortcut comes, which may mean them, or lead elsewhere.
    if (MODIFIERS.has(event.key)) return call();
    const isGathered = gather(event);
    if (isGathered && isAnswering(event)) {
      // The text that is called has the focus before the browser would put the letter there, too.
      event.preventDefault();
      return call();
    }
    if (!typed || isCallDue) return;
    isCallDue = true;
    setTimeout(call, CALL_AFTER_MS);
  });
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    // As above. What has found no text by the time of the click was not meant for the field that is clicked.
    const onPointerDown = (event: PointerEvent) => {
      call();
      // Replies are drawn in shadow trees, of which the event's target tells nothing.
      mayLeadOn = event.composedPath().some((node) => node instanceof Element && node.matches(LEADS_ON));
    };
    window.addEventListener('pointerdown', onPointerDown, { capture: true, signal });
    window.addEventListener('mousedown', takeTypedAhead, { capture: true, signal });
    window.addEventListener('focusin', handOver, { signal });
    return () => listening.abort();
  }, []);
}

/** Only a real keyboard types without a text, also where the window is as narrow as a phone. */
export const isTypedAhead = (): boolean => typed !== '' && Date.now() - typedAt < FRESH_MS;

/** For a text that keeps its own state and takes the focus by itself. */
export function takeTypedAhead(): string {
  const taken = isTypedAhead() ? typed : '';
  typed = '';
  return taken;
}

/** After a click on a chat's words, which opens nothing. */
function isAnswering({ target }: KeyboardEvent): boolean {
  if (mayLeadOn || !(target instanceof Element) || target.matches(LEADS_ON)) return false;
  return target.closest('[data-conversation-id]') !== null;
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

/** Answers whether the key is one that is typed. */
function gather(event: KeyboardEvent): boolean {
  const { key, target } = event;
  const isCommand = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph');
  // The person goes on to a field of their own choice, or perhaps to another chat, for which the words were not meant.
  if (isCommand || (key === 'Tab' && !event.defaultPrevented)) typed = '';
  const isIdle = target instanceof Element && !target.matches(TAKES_LETTERS);
  if (!isIdle || isCommand || event.defaultPrevented) return false;
  const letter = key === 'Enter' ? '\n' : key;
  const isLetter = [...letter].length === 1;
  if (!isLetter && key !== 'Backspace') return false;
  const before = takeTypedAhead();
  if (!letter.trim()) {
    // Alone it presses the button; among words it must not press it once more.
    if (!before) return false;
    event.preventDefault();
  }
  typed = isLetter ? before + letter : before.slice(0, -1);
  typedAt = Date.now();
  return true;
}

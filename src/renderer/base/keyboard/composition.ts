import { type RefObject, useEffect } from 'react';

/** Safari sends the Enter that confirms a composition after the composition's end, marked only by this code. */
const IME_KEY_CODE = 229;

/** The keys that steer an input method are no keys of the window: no field, menu or shortcut hears of them. */
export function leaveKeysToInputMethod(): void {
  const withhold = (event: KeyboardEvent) => {
    if (event.isComposing || event.keyCode === IME_KEY_CODE) event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', withhold, { capture: true });
}

let composed: Promise<void> | undefined;

/** Follows the input method's work in a text, for `whenComposed`. */
export function useComposition(area: RefObject<HTMLTextAreaElement | null>): void {
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    const { current: text } = area;
    let start = 0;
    let end = () => {};
    function begin(): void {
      end();
      start = text?.selectionStart ?? 0;
      composed = new Promise((resolve) => {
        end = resolve;
      });
    }
    function finish({ data }: CompositionEvent): void {
      // A click that ends a half-written word leaves the caret before it, where the next one would go.
      if (data && text?.selectionEnd === start) text.setSelectionRange(start + data.length, start + data.length);
      // During the event the browser still works on the text.
      setTimeout(end);
    }
    text?.addEventListener('compositionstart', begin, { signal });
    text?.addEventListener('compositionend', finish, { signal });
    return () => {
      listening.abort();
      end();
    };
  }, [area]);
}

/** For a change of the text that can wait: under an input method at work it would leave half-composed letters behind. */
export const whenComposed = async (): Promise<void> => composed;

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
export function useComposition(area: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    let end = () => {};
    function begin(): void {
      end();
      composed = new Promise((resolve) => {
        end = resolve;
      });
    }
    area.current?.addEventListener('compositionstart', begin, { signal });
    // During the event the browser still works on the text.
    area.current?.addEventListener('compositionend', () => setTimeout(end), { signal });
    return () => {
      listening.abort();
      end();
    };
  }, [area]);
}

/** For a change of the text that can wait: under an input method at work it would leave half-composed letters behind. */
export const whenComposed = async (): Promise<void> => composed;

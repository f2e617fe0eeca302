import { type RefObject, useEffect } from 'react';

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

import { useEffect } from 'react';

const MIDDLE_BUTTON = 1;
/** A web page in the preview is a canvas, and takes what is pasted itself. */
const TAKES_PASTE = 'input, textarea, [contenteditable], canvas';

/**
 * On Linux, a middle click pastes the text that was selected last into whatever has the focus, also when the click only
 * closes a tab or follows a link.
 */
export function useNoStrayPaste(): void {
  useEffect(() => {
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    let isStray = false;
    function notePress({ button, target }: PointerEvent): void {
      isStray = button === MIDDLE_BUTTON && target instanceof Element && !target.closest(TAKES_PASTE);
    }
    function noteKey(): void {
      isStray = false;
    }
    function refuse(event: ClipboardEvent): void {
      if (!isStray) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    window.addEventListener('pointerdown', notePress, options);
    window.addEventListener('keydown', noteKey, options);
    window.addEventListener('paste', refuse, options);
    return () => listening.abort();
  }, []);
}

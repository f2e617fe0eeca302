import type { MouseEvent } from 'react';

/**
 * For a dialog's `wrapProps`: the second click of a double one that has opened it would close it, or press what lies
 * under the pointer, such as "Delete".
 */
export function createOwnClicks() {
  let wasClicked = false;

  function take(event: MouseEvent): void {
    if (event.detail === 1) wasClicked = true;
    if (event.detail < 2 || wasClicked) return;
    event.preventDefault();
    event.stopPropagation();
  }

  return {
    wrapProps: { onMouseDownCapture: take, onClickCapture: take },
    /** For a dialog that opens again. */
    reset(): void {
      wasClicked = false;
    },
  };
}

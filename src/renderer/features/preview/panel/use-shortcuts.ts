/*
 * Handles the key presses for saving and for closing the active tab.
 */
import type { RefObject } from 'react';
import { isLetterKey, isPrimaryModifierPressed } from '../../../base/keyboard/shortcuts.ts';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';

interface PreviewShortcuts {
  isDirty: boolean;
  onSave(): void;
  onCloseActiveTab(): void;
  scopeRef: RefObject<HTMLElement | null>;
}

/** Saving works from anywhere in the window, closing only from inside the panel. */
export function usePreviewKeyboardShortcuts({ isDirty, onSave, onCloseActiveTab, scopeRef }: PreviewShortcuts): void {
  useKeyDown(true, (event) => {
    if ((event.metaKey || event.ctrlKey) && !event.shiftKey && isLetterKey(event, 's')) {
      // Also done for a clean tab, since the browser would otherwise open its own dialog for
      // saving the page.
      event.preventDefault();
      if (isDirty) onSave();
    } else if (isCloseKey(event) && event.target instanceof Node && scopeRef.current?.contains(event.target)) {
      event.preventDefault();
      onCloseActiveTab();
    }
  });
}

function isCloseKey(event: KeyboardEvent): boolean {
  // Ignoring repeats keeps a held key from closing one tab after another, and a press already
  // handled elsewhere is left alone.
  if (event.defaultPrevented || event.repeat || event.altKey || event.shiftKey) return false;
  return isPrimaryModifierPressed(event) && isLetterKey(event, 'w');
}

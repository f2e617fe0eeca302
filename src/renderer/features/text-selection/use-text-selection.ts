import { type RefObject, useCallback, useEffect, useState } from 'react';
import { resolveSelectedUrl } from './selected-url.ts';

interface TextSelection {
  selectedText: string;
  selectedUrl?: string;
  /** Where in the window the mouse button was released. */
  selectionPosition?: { x: number; y: number };
}

const NOTHING: TextSelection = { selectedText: '' };

/** Follows the selection while it lies inside the container. */
export function useTextSelection(container: RefObject<HTMLElement | null>) {
  const [selected, setSelected] = useState(NOTHING);

  useEffect(() => {
    function follow(event: Event): void {
      const now = readSelection(container.current);
      const released = event instanceof MouseEvent && { selectionPosition: { x: event.clientX, y: event.clientY } };
      setSelected((before) => (now ? { ...before, ...now, ...released } : NOTHING));
    }
    const listening = new AbortController();
    for (const name of ['selectionchange', 'mouseup']) document.addEventListener(name, follow, listening);
    return () => listening.abort();
  }, [container]);

  const clearSelection = useCallback(() => {
    setSelected(NOTHING);
    getSelection()?.removeAllRanges();
  }, []);
  return { ...selected, clearSelection };
}

function readSelection(container: HTMLElement | null): TextSelection | undefined {
  const selection = getSelection();
  if (!selection?.rangeCount || !container?.contains(selection.getRangeAt(0).commonAncestorContainer)) return undefined;
  const selectedText = selection.toString().trim();
  if (!selectedText) return undefined;
  return { selectedText, selectedUrl: resolveSelectedUrl(selectedText, selection.anchorNode, selection.focusNode) };
}

import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';

const HOVER_OPEN_MS = 120;
const HOVER_CLOSE_MS = 240;

type Cause = 'hover' | 'click';

/** The panel of further assistants opens under the mouse and on a click. */
export function useOverflowPanel(bar: RefObject<HTMLElement | null>, hasOverflow: boolean) {
  const [openedBy, setOpenedBy] = useState<Cause>();
  const timer = useRef(0);
  const enteredAt = useRef(0);
  const opener = useRef<Element>(null);
  const isOpen = hasOverflow && openedBy !== undefined;

  function set(cause: Cause | undefined): void {
    clearTimeout(timer.current);
    setOpenedBy(cause);
  }

  function setLater({ pointerType }: PointerEvent, cause: Cause | undefined, delayMs: number): void {
    clearTimeout(timer.current);
    if (pointerType !== 'mouse' || !hasOverflow) return;
    timer.current = window.setTimeout(() => setOpenedBy((former) => cause && (former ?? cause)), delayMs);
  }

  function close(): void {
    const isInPanel = bar.current?.querySelector('[data-panel]:focus-within');
    if (isInPanel && opener.current instanceof HTMLElement) opener.current.focus();
    set(undefined);
  }

  useEffect(() => () => clearTimeout(timer.current), []);
  useKeyDown(isOpen, ({ key }) => key === 'Escape' && close());
  useEffect(() => {
    if (!isOpen) return;
    opener.current = document.activeElement;
    const closeFromOutside = ({ target }: Event) => {
      if (!(target instanceof Node && bar.current?.contains(target))) setOpenedBy(undefined);
    };
    const listening = new AbortController();
    for (const type of ['pointerdown', 'focusin']) {
      document.addEventListener(type, closeFromOutside, { signal: listening.signal });
    }
    return () => listening.abort();
  }, [bar, isOpen]);

  return {
    isOpen,
    close,
    hoverProps: {
      // A menu that closes leaves the pointer on the bar, too. Only a pointer that has moved there moves in the same event.
      onPointerEnter: ({ timeStamp }: PointerEvent) => {
        enteredAt.current = timeStamp;
      },
      onPointerMove: (event: PointerEvent) =>
        event.timeStamp === enteredAt.current && setLater(event, 'hover', HOVER_OPEN_MS),
      onPointerLeave: (event: PointerEvent) => setLater(event, undefined, HOVER_CLOSE_MS),
    },
    moreProps: {
      'aria-expanded': isOpen,
      // The mouse has opened the panel on its way to the button, and its click must not close it again.
      onClick: () => set(openedBy === 'click' ? undefined : 'click'),
    },
  };
}

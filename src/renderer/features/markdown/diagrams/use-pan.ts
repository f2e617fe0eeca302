import { type PointerEvent, useRef, useState } from 'react';

const CENTER = { x: 0, y: 0 };

/** Dragging with the primary button. A press that stays within `thresholdPx` is a click. */
export function usePan(thresholdPx: number, onClick?: () => void) {
  const [offset, setOffset] = useState(CENTER);
  const [isDragging, setDragging] = useState(false);
  const drag = useRef<{ pointerId: number; x: number; y: number; start: typeof CENTER; hasMoved: boolean }>(undefined);

  function onPointerDown(event: PointerEvent<HTMLElement>): void {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, start: offset, hasMoved: false };
    setDragging(true);
  }

  function onPointerMove({ pointerId, clientX, clientY }: PointerEvent): void {
    const current = drag.current;
    if (current?.pointerId !== pointerId) return;
    const [dx, dy] = [clientX - current.x, clientY - current.y];
    current.hasMoved ||= Math.abs(dx) + Math.abs(dy) >= thresholdPx;
    if (current.hasMoved) setOffset({ x: current.start.x + dx, y: current.start.y + dy });
  }

  function end({ pointerId, type }: PointerEvent): void {
    if (drag.current?.pointerId !== pointerId) return;
    if (type === 'pointerup' && !drag.current.hasMoved) onClick?.();
    drag.current = undefined;
    setDragging(false);
  }

  return {
    translate: `${offset.x}px ${offset.y}px`,
    center: () => setOffset(CENTER),
    handlers: {
      onPointerDown,
      onPointerMove,
      onPointerUp: end,
      onPointerCancel: end,
      'data-dragging': isDragging || undefined,
    },
  };
}

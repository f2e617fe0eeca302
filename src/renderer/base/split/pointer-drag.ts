interface DragHandlers {
  /** At most once a frame, with the distance from where the drag began. */
  onMove(deltaX: number): void;
  onEnd(deltaX: number): void;
}

/** Follows a pointer that went down on `handle`, until it is released or lost. */
export function followPointer(handle: HTMLElement, down: PointerEvent, { onMove, onEnd }: DragHandlers): void {
  const listening = new AbortController();
  const { style } = document.body;
  const { cursor, userSelect } = style;
  let deltaX = 0;
  let frame: number | undefined;

  function move(event: PointerEvent): void {
    deltaX = event.clientX - down.clientX;
    // The button was released where the window could not see it.
    if (event.buttons === 0) {
      end();
      return;
    }
    frame ??= requestAnimationFrame(() => {
      frame = undefined;
      onMove(deltaX);
    });
  }

  function release(event: PointerEvent): void {
    deltaX = event.clientX - down.clientX;
    end();
  }

  function end(): void {
    listening.abort();
    if (frame !== undefined) cancelAnimationFrame(frame);
    Object.assign(style, { cursor, userSelect });
    delete handle.dataset.dragging;
    if (handle.hasPointerCapture(down.pointerId)) handle.releasePointerCapture(down.pointerId);
    onEnd(deltaX);
  }

  Object.assign(style, { cursor: 'col-resize', userSelect: 'none' });
  handle.dataset.dragging = '';
  const options = { signal: listening.signal };
  window.addEventListener('pointermove', move, options);
  window.addEventListener('pointerup', release, options);
  // These carry no position that could be trusted.
  for (const loss of ['pointercancel', 'blur']) window.addEventListener(loss, end, options);
  handle.addEventListener('lostpointercapture', end, options);
  try {
    handle.setPointerCapture(down.pointerId);
  } catch {
    // The window's listeners still see the drag to its end.
  }
}

/** A caret blinks more slowly than this, and is no movement. */
const MOVING_WITHIN_MS = 250;
const REST_AFTER_MS = 1_000;

/** Tells from its frames whether a page moves, as while it is scrolled or typed into, or rests. */
export function followPace(onChange: (isMoving: boolean) => void) {
  let isMoving = false;
  let lastFrameAtMs = Number.NEGATIVE_INFINITY;
  let timer: NodeJS.Timeout | undefined;

  function change(next: boolean): void {
    if (next === isMoving) return;
    isMoving = next;
    onChange(next);
  }

  return {
    noteFrame(): void {
      const now = Date.now();
      const isSoon = now - lastFrameAtMs < MOVING_WITHIN_MS;
      lastFrameAtMs = now;
      if (!isSoon) return;
      clearTimeout(timer);
      timer = setTimeout(change, REST_AFTER_MS, false).unref();
      change(true);
    },
    reset(): void {
      clearTimeout(timer);
      isMoving = false;
    },
  };
}

/*
 * Keeps the scale and pan of one picture and hands back what a stage element needs to change them.
 * Wheel turns, drags, resizes, image loads and the reset all end in `change`, which measures the
 * stage and lets `confineView` correct the result before it is stored. The caller must put `stage`
 * on the element as its ref and spread `dragHandlers` there.
 */
import { type PointerEvent, useCallback, useEffect, useRef, useState } from 'react';
import { confineView, MAX_ZOOM_SCALE, MIN_ZOOM_SCALE, type Stage, type View } from './zoom.ts';

const FITTED: View = { scale: 1, x: 0, y: 0 };
const WHEEL_RATE = 0.0015;

/** Zoom and pan of the picture in a stage. Another key starts afresh. */
export function useImageZoomPan(key: string) {
  const [state, setState] = useState({ key, view: FITTED });
  // State and not a ref, so that the effect below runs when the element is attached or replaced.
  const [element, stage] = useState<HTMLElement | null>(null);
  // Holds pan minus pointer. With a pan of 40 and a press at 300, x is -260, and a move to 350
  // gives a pan of 90.
  const drag = useRef<{ key: string; pointerId: number; x: number; y: number }>(undefined);
  if (state.key !== key) setState({ key, view: FITTED });
  const { view } = state;

  const change = useCallback(
    (toChanges: (former: View) => Partial<View>) => {
      const room = element ? measureStage(element) : undefined;
      setState((former) => ({ ...former, view: confineView({ ...former.view, ...toChanges(former.view) }, room) }));
    },
    [element],
  );
  const zoom = useCallback((factor: number) => change(({ scale }) => ({ scale: scale * factor })), [change]);

  useEffect(() => {
    if (!element) return;
    const confine = () => change(() => ({}));
    const listening = new AbortController();
    const { signal } = listening;
    function turnWheel(event: WheelEvent): void {
      if (event.deltaY === 0 || isOnButton(event)) return;
      event.preventDefault();
      // A `deltaY` of -100 multiplies the scale by about 1.16, and 100 by about 0.86, so opposite
      // turns cancel out between the limits.
      zoom(Math.exp(-event.deltaY * WHEEL_RATE));
    }
    // React listens to the wheel passively, and could not keep the page from scrolling.
    element.addEventListener('wheel', turnWheel, { passive: false, signal });
    // `load` does not bubble, so the image's event is caught in the capture phase. Its proportions
    // may change the pan limits.
    element.addEventListener('load', confine, { capture: true, signal });
    const observer = new ResizeObserver(confine);
    observer.observe(element);
    return () => {
      listening.abort();
      observer.disconnect();
    };
  }, [element, change, zoom]);

  function endDrag({ pointerId }: PointerEvent): void {
    if (drag.current?.pointerId === pointerId) drag.current = undefined;
  }

  const dragHandlers = {
    onPointerDown(event: PointerEvent): void {
      if (event.button !== 0 || view.scale <= 1 || isOnButton(event)) return;
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = { key, pointerId: event.pointerId, x: view.x - event.clientX, y: view.y - event.clientY };
    },
    onPointerMove({ pointerId, clientX, clientY }: PointerEvent): void {
      const start = drag.current;
      // A drag begun on the former picture must not move the new one.
      if (start?.pointerId === pointerId && start.key === key)
        change(() => ({ x: start.x + clientX, y: start.y + clientY }));
    },
    onPointerUp: endDrag,
    onPointerCancel: endDrag,
    onLostPointerCapture: endDrag,
  };

  const limits = { canZoomIn: view.scale < MAX_ZOOM_SCALE, canZoomOut: view.scale > MIN_ZOOM_SCALE };
  return { ...view, ...limits, stage, zoom, reset: () => change(() => FITTED), dragHandlers };
}

function isOnButton({ target }: { target: EventTarget | null }): boolean {
  return target instanceof Element && target.closest('button') !== null;
}

/** The stage has no padding. */
function measureStage(element: HTMLElement): Stage {
  const image = element.querySelector('img');
  // Before the image has loaded its height is 0. The aspect is then left out, and `confineView`
  // takes that of the stage.
  const aspect = image?.naturalHeight ? image.naturalWidth / image.naturalHeight : undefined;
  return { width: element.clientWidth, height: element.clientHeight, aspect };
}

import { clsx } from 'clsx';
import { type ComponentProps, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import styles from './Popup.module.css';

const EDGE_MARGIN_PX = 8;

interface FloatingSurfaceProps extends Omit<ComponentProps<'div'>, 'ref'> {
  x: number;
  y: number;
  /** Given, it keeps this far below the point, or above it when there is no room. */
  flipGapPx?: number;
}

/** A menu at a point of the window, moved in from the edges. */
export function FloatingSurface({ x, y, flipGapPx, className, ...props }: FloatingSurfaceProps) {
  const surface = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    function place(): void {
      if (!surface.current) return;
      const { offsetWidth: width, offsetHeight: height, style } = surface.current;
      const below = y + (flipGapPx ?? 0);
      const isFlipped = flipGapPx !== undefined && below + height > innerHeight - EDGE_MARGIN_PX;
      style.left = keepInside(document.dir === 'rtl' ? x - width : x, innerWidth - width);
      style.top = keepInside(isFlipped ? y - flipGapPx - height : below, innerHeight - height);
    }
    place();
    window.addEventListener('resize', place);
    return () => window.removeEventListener('resize', place);
  });
  return createPortal(
    <div ref={surface} className={clsx(styles.surface, styles.floating, className)} {...props} />,
    document.body,
  );
}

function keepInside(wanted: number, room: number): string {
  return `${Math.max(EDGE_MARGIN_PX, Math.min(wanted, room - EDGE_MARGIN_PX))}px`;
}

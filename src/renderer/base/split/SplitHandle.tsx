import { clsx } from 'clsx';
import type { CSSProperties, KeyboardEvent, PointerEvent } from 'react';
import { followPointer } from './pointer-drag.ts';
import styles from './SplitHandle.module.css';
import type { SplitLimits } from './split-rules.ts';

const KEY_STEPS_PX: Record<string, number> = { ArrowLeft: -16, ArrowRight: 16 };

export interface SplitHandleOptions {
  /** The name of the region, for assistive technology. */
  label?: string;
  className?: string;
  style?: CSSProperties;
  /** The handle lies at the region's start, so the region grows as it moves that way. */
  reverse?: boolean;
  linePlacement?: 'start' | 'end';
  lineClassName?: string;
  lineStyle?: CSSProperties;
}

interface SplitHandleProps extends SplitHandleOptions {
  size: number;
  limits: SplitLimits;
  /** A drag keeps calling the function that it began with, and so counts from that size. */
  onResize(deltaPx: number, containerPx: number, isFinal: boolean): void;
  onReset(): void;
}

/** Lies at the edge of its parent, the region; percentages are of the region's own parent. */
export function SplitHandle({ reverse, size, limits, onResize, onReset, ...look }: SplitHandleProps) {
  const linePlacement = look.linePlacement ?? (reverse ? 'start' : 'end');

  function beginResize(handle: HTMLElement) {
    const containerPx = handle.parentElement?.parentElement?.offsetWidth ?? 0;
    if (limits.unit === 'ratio' && containerPx === 0) return undefined;
    const isMirrored = getComputedStyle(handle).direction === 'rtl';
    const sign = Boolean(reverse) === isMirrored ? 1 : -1;
    return (deltaX: number, isFinal: boolean) => onResize(sign * deltaX, containerPx, isFinal);
  }

  function startDrag(event: PointerEvent<HTMLElement>): void {
    const resize = event.button === 0 && beginResize(event.currentTarget);
    if (!resize) return;
    event.preventDefault();
    followPointer(event.currentTarget, event.nativeEvent, {
      onMove: (deltaX) => resize(deltaX, false),
      onEnd: (deltaX) => resize(deltaX, true),
    });
  }

  function stepByKey(event: KeyboardEvent<HTMLElement>): void {
    const stepPx = KEY_STEPS_PX[event.key];
    if (stepPx) beginResize(event.currentTarget)?.(stepPx, true);
    else if (event.key === 'Enter') onReset();
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: an <hr> can hold no line of its own
    <div
      role="separator"
      tabIndex={0}
      aria-label={look.label}
      aria-orientation="vertical"
      aria-valuenow={Math.round(size)}
      aria-valuemin={limits.minWidth}
      aria-valuemax={limits.maxWidth}
      className={clsx(styles.handle, reverse ? styles.atStart : styles.atEnd, look.className)}
      style={{ justifyContent: linePlacement, ...look.style }}
      onPointerDown={startDrag}
      onDoubleClick={onReset}
      onKeyDown={stepByKey}
    >
      <span className={clsx(styles.line, look.lineClassName)} style={look.lineStyle} />
    </div>
  );
}

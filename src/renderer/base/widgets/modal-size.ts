/*
 * Builds a dialog's inline style from a named preset, the caller's own style and the window's
 * zoom. Pixel lengths are divided by the zoom, which then multiplies them back to the size asked
 * for.
 */
import type { CSSProperties } from 'react';

export const MODAL_SIZE_PRESETS = {
  small: { width: '400px', height: '300px' },
  medium: { width: '600px', height: '400px' },
  large: { width: '800px', height: '600px' },
  xlarge: { width: '1000px', height: '700px' },
  full: { width: '90vw', height: '90vh' },
};
export type ModalSize = keyof typeof MODAL_SIZE_PRESETS;

const MODAL_FONT_SCALE_PROPS = ['width', 'minWidth', 'maxWidth', 'height', 'minHeight', 'maxHeight'] as const;

/** A dialog's box, which keeps its size on the screen however the window is zoomed. */
export function getModalStyle(size: ModalSize | undefined, style: CSSProperties, zoom: number): CSSProperties {
  const box: CSSProperties = { ...(size && MODAL_SIZE_PRESETS[size]), ...style };
  for (const name of MODAL_FONT_SCALE_PROPS) {
    const length = box[name];
    // A zoom of zero or less counts as 1, which avoids a division by zero.
    if (length !== undefined) box[name] = divide(length, zoom > 0 ? zoom : 1);
  }
  return { maxWidth: 'calc(100vw - 32px)', maxHeight: 'calc(100vh - 32px)', borderRadius: '16px', ...box };
}

/**
 * Numbers are rounded to two decimals: 500 at zoom 1.5 gives 333.33. Pixel strings are not
 * rounded, and other strings such as `90vh` or `calc(...)` come back as they are.
 */
function divide(length: string | number, zoom: number): string | number {
  if (typeof length === 'number') return Math.round((length / zoom) * 100) / 100;
  return /^\d+(\.\d+)?px$/.test(length) ? `${Number.parseFloat(length) / zoom}px` : length;
}

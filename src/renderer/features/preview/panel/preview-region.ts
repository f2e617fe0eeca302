/*
 * Works out the width of the preview in pixels: the adjustable width, limited by the cap computed
 * from the container and the reserved space.
 */
import { useEffect } from 'react';
import { useResizableSplit } from '../../../base/split/use-resizable-split.tsx';
import {
  getPreviewWidthCap,
  PREVIEW_DEFAULT_WIDTH,
  PREVIEW_MAX_WIDTH,
  PREVIEW_MIN_WIDTH,
} from '../../../base/viewport/widths.ts';

export function usePreviewRegionWidth(containerWidth: number, reservedWidth: number, isShown: boolean) {
  const { splitRatio, setSplitRatio, createDragHandle } = useResizableSplit({
    unit: 'px',
    defaultWidth: PREVIEW_DEFAULT_WIDTH,
    minWidth: PREVIEW_MIN_WIDTH,
    maxWidth: PREVIEW_MAX_WIDTH,
    storageKey: 'chat-preview-width-px',
  });
  const cap = getPreviewWidthCap(containerWidth, reservedWidth);
  useEffect(() => {
    // While the panel is hidden or the container measures 0, the chosen width is left alone.
    if (isShown && containerWidth > 0 && splitRatio > cap) setSplitRatio(cap);
  });
  // Limited here as well, because the effect runs only after this render.
  return { widthPx: Math.min(splitRatio, cap), createDragHandle };
}

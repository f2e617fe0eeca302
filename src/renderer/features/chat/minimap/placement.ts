/*
 * Computes the size and position of the panel from the window, the header and the number of turns,
 * without reading the page itself. Size comes first, because the position is limited by the room
 * that the size leaves.
 */
import { clamp } from '../../../base/values/clamp.ts';

const MINIMAP_PANEL_MIN_WIDTH = 420;
const MINIMAP_PANEL_MAX_WIDTH = 980;
const MINIMAP_PANEL_WIDTH_FRACTION = 0.72;
const MINIMAP_PANEL_MIN_HEIGHT = 200;
const MINIMAP_PANEL_MAX_HEIGHT = 420;
const MINIMAP_EDGE_MARGIN = 12;
const MINIMAP_HEADER_GAP = 8;
const MINIMAP_HEADER_HEIGHT = 52;
const MINIMAP_ITEM_HEIGHT = 80;
const LIST_PADDING = 12;
const NARROW_WINDOW_WIDTH = 768;
const NARROW_MIN_WIDTH = 240;
const TOP_WITHOUT_HEADER = 60;

/** Below the page's header and centred on it, but inside the window. */
export function placeMinimapPanel(
  viewport: { width: number; height: number },
  header: Pick<DOMRect, 'left' | 'width' | 'bottom'> | undefined,
  itemCount: number,
) {
  const width = computeMinimapPanelWidth(viewport.width);
  // One turn wants 144 and is raised to 200, four get their 384, and five want 464 and are held at
  // 420, where the list has to scroll.
  const wanted = MINIMAP_HEADER_HEIGHT + LIST_PADDING + MINIMAP_ITEM_HEIGHT * itemCount;
  const height = clamp(wanted, MINIMAP_PANEL_MIN_HEIGHT, MINIMAP_PANEL_MAX_HEIGHT);
  const centre = header ? header.left + header.width / 2 : viewport.width / 2;
  // `room` is the window less the panel, so the margin holds on the far side too: 1200 - 864
  // leaves 336, and the left edge stops at 324.
  const keepInside = (value: number, room: number) =>
    Math.round(clamp(value, MINIMAP_EDGE_MARGIN, room - MINIMAP_EDGE_MARGIN));
  return {
    width,
    height,
    left: keepInside(centre - width / 2, viewport.width - width),
    top: keepInside(header ? header.bottom + MINIMAP_HEADER_GAP : TOP_WITHOUT_HEADER, viewport.height - height),
  };
}

function computeMinimapPanelWidth(windowWidth: number): number {
  const available = windowWidth - 2 * MINIMAP_EDGE_MARGIN;
  // A narrow window is filled up to its margins: 360 gives 336. From 768 on the fraction counts:
  // 1200 gives 864.
  if (windowWidth < NARROW_WINDOW_WIDTH) return Math.max(NARROW_MIN_WIDTH, available);
  return clamp(
    Math.floor(windowWidth * MINIMAP_PANEL_WIDTH_FRACTION),
    MINIMAP_PANEL_MIN_WIDTH,
    MINIMAP_PANEL_MAX_WIDTH,
  );
}

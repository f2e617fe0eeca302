import { clamp } from '../../../base/values/clamp.ts';

const LIST_OVERSCAN_PX = 300;
const TOP_MARGIN_PX = 12;
/** Assumed for an item that has not been drawn yet. */
const TYPICAL_ITEM_HEIGHT_PX = 80;

/** Where the items lie: item `i` reaches from `edges[i]` to `edges[i + 1]`. */
export interface Layout {
  keys: readonly string[];
  edges: number[];
}

/** An item on screen, and where it lay in the list. */
export interface Anchor {
  key: string;
  top: number;
}

/** The items to draw, from `start` up to but not including `end`, and the room that the others take. */
export interface Slice {
  start: number;
  end: number;
  spaceBefore: number;
  spaceAfter: number;
}

export function layOut(keys: readonly string[], heights: ReadonlyMap<string, number>): Layout {
  let edge = TOP_MARGIN_PX;
  const edges = [edge];
  for (const key of keys) {
    edge += heights.get(key) ?? TYPICAL_ITEM_HEIGHT_PX;
    edges.push(edge);
  }
  return { keys, edges };
}

export function totalHeight({ edges }: Layout): number {
  return edges.at(-1) ?? 0;
}

export function sliceAround(layout: Layout, viewTop: number, viewHeight: number): Slice {
  const [start, end] = findItems(layout, viewTop - LIST_OVERSCAN_PX, viewTop + viewHeight + LIST_OVERSCAN_PX);
  return { start, end, spaceBefore: edgeAt(layout, start), spaceAfter: totalHeight(layout) - edgeAt(layout, end) };
}

export function anchorsInView(layout: Layout, viewTop: number, viewHeight: number): Anchor[] {
  const [start, end] = findItems(layout, viewTop, viewTop + viewHeight);
  return layout.keys.slice(start, end).map((key, at) => ({ key, top: edgeAt(layout, start + at) }));
}

/** How far the first anchor that is left has moved. One can be gone: older rows fold it into their activity group. */
export function shiftOf(layout: Layout, anchors: readonly Anchor[]): number {
  for (const { key, top } of anchors) {
    const index = layout.keys.indexOf(key);
    if (index >= 0) return edgeAt(layout, index) - top;
  }
  return 0;
}

/** The view's top that puts an item in the middle; one that is higher than the view shows its beginning. */
export function topCentring(layout: Layout, index: number, viewHeight: number): number {
  const top = edgeAt(layout, index);
  const centred = top - Math.max(0, viewHeight - (edgeAt(layout, index + 1) - top)) / 2;
  return clamp(centred, 0, totalHeight(layout) - viewHeight);
}

function edgeAt({ edges }: Layout, index: number): number {
  return edges[index] ?? 0;
}

function findItems({ keys, edges }: Layout, from: number, to: number): [start: number, end: number] {
  const start = Math.min(
    edges.findLastIndex((edge) => edge <= from),
    keys.length - 1,
  );
  const end = edges.findIndex((edge) => edge >= to);
  return [Math.max(start, 0), end < 0 ? keys.length : end];
}

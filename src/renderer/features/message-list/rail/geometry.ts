import { clamp } from '../../../base/values/clamp.ts';

const RAIL_TICK_HEIGHT = 2;
const RAIL_TICK_GAP = 10;
const RAIL_TICK_PITCH = RAIL_TICK_HEIGHT + RAIL_TICK_GAP;
const RAIL_MAX_VISIBLE_TICKS = 20;
/** For the search button. */
export const RAIL_RESERVED_TOP = 38;
const RAIL_CARD_MARGIN = 8;

export function ticksHeight(count: number): number {
  return Math.max(0, count * RAIL_TICK_PITCH - RAIL_TICK_GAP);
}

export function tickCenter(index: number): number {
  return index * RAIL_TICK_PITCH + RAIL_TICK_HEIGHT / 2;
}

export function railViewportHeight(railHeight: number, count: number): number {
  return clamp(railHeight - RAIL_RESERVED_TOP, 0, ticksHeight(Math.min(count, RAIL_MAX_VISIBLE_TICKS)));
}

/** The button and the ticks are centred together. */
export function railSearchButtonTop(railHeight: number, count: number): number {
  return Math.max(0, (railHeight - RAIL_RESERVED_TOP - railViewportHeight(railHeight, count)) / 2);
}

export function tickIndexAt(y: number, count: number): number {
  return clamp(Math.round((y - RAIL_TICK_HEIGHT / 2) / RAIL_TICK_PITCH), 0, count - 1);
}

/** The scroll offset nearest to the present one at which the tick is in view. */
export function offsetShowing(index: number, viewportHeight: number, offset: number): number {
  return clamp(offset, ticksHeight(index + 1) - viewportHeight, index * RAIL_TICK_PITCH);
}

/** Centres the card on its tick, but keeps it inside the rail. */
export function cardTop(tickTop: number, cardHeight: number, railHeight: number): number {
  return clamp(tickTop - cardHeight / 2, RAIL_CARD_MARGIN, railHeight - cardHeight - RAIL_CARD_MARGIN);
}

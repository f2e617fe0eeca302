import type { Bounds, Display, Size } from '../../../runtime/index.ts';

export type Point = Pick<Bounds, 'x' | 'y'>;

const MARGIN = 16;
const CORNER_RADIUS = 12;
/** The animal does not fill its square, so the bubble may reach this share of it. */
const BUBBLE_OVERLAP = 0.08;
/** How far the composer of a maximised window reaches from the middle of the screen, and from its lower edge. */
const COMPOSER = { reach: 470, height: 100 };

/** The lower corner. Where it would cover the button that sends, it sits on the composer instead. */
export function findHomeBounds(displays: readonly Display[], size: number): Bounds {
  const { x, y, width, height } = workAreaOf(displays);
  const floor = width / 2 - COMPOSER.reach < size ? COMPOSER.height : MARGIN;
  return { x: x + width - size - MARGIN, y: y + height - size - floor, width: size, height: size };
}

export const middleOf = ({ x, y, width, height }: Bounds): Point => ({ x: x + width / 2, y: y + height / 2 });

/** Whole, and on the display that has the middle. */
export function boundsAround(displays: readonly Display[], middle: Point, size: number): Bounds {
  const { x, y } = middle;
  return keepWithin(workAreaOf(displays, middle), { x: x - size / 2, y: y - size / 2, width: size, height: size });
}

/** Above the pet, or below it where there is no room. */
export function placeBubble(displays: readonly Display[], pet: Bounds, size: Size): Bounds {
  const area = workAreaOf(displays, middleOf(pet));
  const above = pet.y + pet.height * BUBBLE_OVERLAP - size.height;
  return keepWithin(area, {
    ...size,
    x: pet.x + (pet.width - size.width) / 2,
    y: above >= area.y ? above : pet.y + pet.height,
  });
}

/** The middle 60 %; clicks beside it reach the window below. */
export function findHitArea(size: number): Bounds {
  return { x: size * 0.2, y: size * 0.2, width: size * 0.6, height: size * 0.6 };
}

export function outlineRoundedBox({ width, height }: Size): Bounds[] {
  const corners = Array.from({ length: CORNER_RADIUS }, (_, y) => {
    const x = Math.round(CORNER_RADIUS - Math.sqrt(CORNER_RADIUS ** 2 - (CORNER_RADIUS - y - 0.5) ** 2));
    return [y, height - 1 - y].map((row) => ({ x, y: row, width: width - 2 * x, height: 1 }));
  });
  return [...corners.flat(), { x: 0, y: CORNER_RADIUS, width, height: height - 2 * CORNER_RADIUS }];
}

function workAreaOf(displays: readonly Display[], point?: Point): Bounds {
  const holdsPoint = ({ bounds: { x, y, width, height } }: Display) =>
    point && point.x >= x && point.x < x + width && point.y >= y && point.y < y + height;
  const display = displays.find(holdsPoint) ?? displays.find(({ isPrimary }) => isPrimary) ?? displays[0];
  if (!display) throw new Error('There is no display');
  return display.workArea;
}

function keepWithin(area: Bounds, { x, y, width, height }: Bounds): Bounds {
  const within = (value: number, least: number, most: number) => Math.round(Math.max(least, Math.min(value, most)));
  return {
    width,
    height,
    x: within(x, area.x, area.x + area.width - width),
    y: within(y, area.y, area.y + area.height - height),
  };
}

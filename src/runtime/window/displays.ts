/*
 * Works out where a window can stand on the person's screens. The screens are read from the
 * browser anew at each request, so one that was plugged in or removed since counts. If they can't
 * be read, a new window is centred on an assumed screen, while a returning one keeps its former
 * place.
 */
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Bounds, Display, Size } from '../types.ts';

/** Assumed when a browser is too old to tell of its screens. */
const COMMON_SCREEN = { x: 0, y: 0, width: 1366, height: 768 };

export async function getDisplays(browser: Session): Promise<Display[]> {
  const displays = await readDisplays(browser);
  return displays ?? [{ bounds: COMMON_SCREEN, workArea: COMMON_SCREEN, isPrimary: true }];
}

/** In the middle of the primary screen, unless `wanted` names a position. */
export async function place(browser: Session, wanted: Size | Bounds): Promise<Bounds> {
  // A given position is taken as it is, even if it lies on no screen.
  return 'x' in wanted ? wanted : centre(wanted, await getDisplays(browser));
}

/** Where a window may come back: at its former place, unless that has gone with its screen. */
export async function findPlaceAgain(browser: Session, former: Bounds): Promise<Bounds> {
  const displays = await readDisplays(browser);
  if (!displays) return former;
  const seen = displays.reduce((sum, { bounds }) => sum + overlapArea(former, bounds), 0);
  // At least half of the window must be visible. With 800 by 600 at x = 1000 on a screen of 1366
  // by 768, 366 * 600 = 219,600 is less than 240,000, so it's centred.
  return seen < (former.width * former.height) / 2 ? centre(former, displays) : former;
}

async function readDisplays(browser: Session): Promise<Display[] | undefined> {
  const answer = await browser.send('Emulation.getScreenInfos').catch(ignoreIfGone);
  return answer?.screenInfos.map((screen) => ({
    bounds: { x: screen.left, y: screen.top, width: screen.width, height: screen.height },
    workArea: { x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight },
    isPrimary: screen.isPrimary,
  }));
}

function centre(wanted: Size, displays: readonly Display[]): Bounds {
  const area = displays.find(({ isPrimary }) => isPrimary)?.workArea ?? COMMON_SCREEN;
  // A window larger than the work area shrinks to fit, so the margins below can't be negative.
  const [width, height] = [Math.min(wanted.width, area.width), Math.min(wanted.height, area.height)];
  return {
    width,
    height,
    x: area.x + Math.floor((area.width - width) / 2),
    y: area.y + Math.floor((area.height - height) / 2),
  };
}

export function overlapArea(a: Bounds, b: Bounds): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  // Each side is cut off at 0 first, or two negative ones would multiply to a positive area.
  return Math.max(0, width) * Math.max(0, height);
}

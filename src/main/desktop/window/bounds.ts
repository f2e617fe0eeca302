import { isRecord } from '../../../common/values.ts';
import { type AppWindow, type Bounds, type Display, overlapArea, type Size } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';

const MINIMUM_WINDOW_SIZE: Size = { width: 800, height: 600 };
/** Some systems draw their title bar above the bounds. */
const FRAME_HEIGHT = 32;
const DEFAULT_SIZE_RATIO = 0.8;
const PERSIST_DEBOUNCE_MS = 500;

/** A maximised window comes back maximised, and from there to the bounds that it had before. */
interface SavedBounds extends Bounds {
  isMaximized: boolean;
}

/** The saved bounds, made to fit the screen that they are on; else a share of the primary one, without a position. */
export function resolveInitialBounds(saved: unknown, displays: readonly Display[]): Size | Bounds {
  const { width: minWidth, height: minHeight } = MINIMUM_WINDOW_SIZE;
  if (isBounds(saved) && saved.width >= minWidth && saved.height >= minHeight) {
    const area = findWorkArea(saved, displays);
    if (overlapArea(saved, area) > 0) return moveInto(area, saved);
  }
  const area = (displays.find((display) => display.isPrimary) ?? displays[0])?.workArea ?? MINIMUM_WINDOW_SIZE;
  return {
    width: Math.min(area.width, Math.max(minWidth, Math.floor(area.width * DEFAULT_SIZE_RATIO))),
    height: Math.min(area.height - FRAME_HEIGHT, Math.max(minHeight, Math.floor(area.height * DEFAULT_SIZE_RATIO))),
  };
}

/** Less than we would like on a screen that is smaller than that. */
export function resolveMinimumSize(displays: readonly Display[]): Size {
  const { width, height } = MINIMUM_WINDOW_SIZE;
  return {
    width: Math.min(width, ...displays.map(({ workArea }) => workArea.width)),
    height: Math.min(height, ...displays.map(({ workArea }) => workArea.height - FRAME_HEIGHT)),
  };
}

/** The work area of the screen that shows most of the window. Without any screen, the bounds themselves. */
export function findWorkArea(bounds: Bounds, displays: readonly Display[]): Bounds {
  const areas = displays.map((display) => display.workArea);
  return areas.sort((a, b) => overlapArea(bounds, b) - overlapArea(bounds, a))[0] ?? bounds;
}

function moveInto(area: Bounds, bounds: Bounds): Bounds {
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height - FRAME_HEIGHT);
  const x = Math.max(area.x, Math.min(bounds.x, area.x + area.width - width));
  const y = Math.max(area.y, Math.min(bounds.y, area.y + area.height - FRAME_HEIGHT - height));
  return { x, y, width, height };
}

/** Saves where the person put the window, shortly after each move and when it closes. */
export function attachWindowBoundsPersistence(
  window: AppWindow,
  save: (bounds: SavedBounds) => Promise<unknown>,
  isLoginSized: () => boolean,
): void {
  let timer: NodeJS.Timeout | undefined;

  function saveNow(): void {
    clearTimeout(timer);
    const { state, normalBounds } = window;
    if (isLoginSized() || (state !== 'normal' && state !== 'maximized')) return;
    save({ ...normalBounds, isMaximized: state === 'maximized' }).catch(
      logFailure('[Orvel Rure] Failed to persist window bounds:'),
    );
  }

  window.on('closed', saveNow);
  for (const event of ['bounds-changed', 'state-changed'] as const) {
    window.on(event, () => {
      clearTimeout(timer);
      timer = setTimeout(saveNow, PERSIST_DEBOUNCE_MS);
    });
  }
}

function isBounds(value: unknown): value is Bounds {
  return isRecord(value) && [value.x, value.y, value.width, value.height].every(Number.isFinite);
}

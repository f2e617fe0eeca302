import { isRecord } from '../../../common/values.ts';
import type { AppWindow, Bounds, Display, Size } from '../../../runtime/index.ts';
import { logFailure } from '../../base/log/failures.ts';

export const MINIMUM_WINDOW_SIZE: Size = { width: 800, height: 600 };
const DEFAULT_SIZE_RATIO = 0.8;
const PERSIST_DEBOUNCE_MS = 500;

/** The saved bounds while they can still be used; else a share of the primary display, without a position. */
export function resolveInitialBounds(saved: unknown, displays: readonly Display[]): Size | Bounds {
  const { width: minWidth, height: minHeight } = MINIMUM_WINDOW_SIZE;
  if (isBounds(saved) && saved.width >= minWidth && saved.height >= minHeight) {
    if (displays.some((display) => overlapArea(saved, display.workArea) > 0)) return saved;
  }
  const area = (displays.find((display) => display.isPrimary) ?? displays[0])?.workArea ?? MINIMUM_WINDOW_SIZE;
  return {
    width: Math.max(minWidth, Math.floor(area.width * DEFAULT_SIZE_RATIO)),
    height: Math.max(minHeight, Math.floor(area.height * DEFAULT_SIZE_RATIO)),
  };
}

/** Saves where the person put the window, shortly after each move and when it closes. */
export function attachWindowBoundsPersistence(
  window: AppWindow,
  save: (bounds: Bounds) => Promise<unknown>,
  isLoginSized: () => boolean,
): void {
  let timer: NodeJS.Timeout | undefined;

  function saveNow(): void {
    clearTimeout(timer);
    if (isLoginSized() || window.state !== 'normal') return;
    save(window.normalBounds).catch(logFailure('[Orvel Rure] Failed to persist window bounds:'));
  }

  window.on('closed', saveNow);
  window.on('bounds-changed', () => {
    clearTimeout(timer);
    timer = setTimeout(saveNow, PERSIST_DEBOUNCE_MS);
  });
}

export function overlapArea(a: Bounds, b: Bounds): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x);
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y);
  return Math.max(0, width) * Math.max(0, height);
}

function isBounds(value: unknown): value is Bounds {
  return isRecord(value) && [value.x, value.y, value.width, value.height].every(Number.isFinite);
}

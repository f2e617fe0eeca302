/** The zoom of the desktop window. */
export const FONT_SCALE_DEFAULT = 0.95;
export const FONT_SCALE_MIN = 0.8;
export const FONT_SCALE_MAX = 1.3;
export const FONT_SCALE_STEP = 0.05;

/** Rounded to whole percents, or adding steps would drift. */
export function clampFontScale(value: unknown): number {
  if (typeof value !== 'number' || !Number.isFinite(value)) return FONT_SCALE_DEFAULT;
  return Math.round(Math.min(FONT_SCALE_MAX, Math.max(FONT_SCALE_MIN, value)) * 100) / 100;
}

import { clamp } from '../values/clamp.ts';

export const FONT_SIZE_TARGETS = ['app', 'chat', 'markdown', 'code'] as const;
export type FontTarget = (typeof FONT_SIZE_TARGETS)[number];

export const FONT_SIZE_STEP = 1;
export const FONT_SIZE_CONFIG = {
  app: { default: 14, min: 12, max: 22 },
  chat: { default: 14, min: 12, max: 22 },
  markdown: { default: 13, min: 12, max: 22 },
  code: { default: 12, min: 10, max: 18 },
} as const;

/** The stylesheet's font. */
export const DEFAULT_FONT_FAMILY = '';
/** No override. */
export const DEFAULT_FONT_WEIGHT = '';
export const FONT_WEIGHT_OPTIONS = [
  { value: '300', labelKey: 'settings.fontWeightLight' },
  { value: '400', labelKey: 'settings.fontWeightRegular' },
  { value: '500', labelKey: 'settings.fontWeightMedium' },
  { value: '600', labelKey: 'settings.fontWeightSemibold' },
  { value: '700', labelKey: 'settings.fontWeightBold' },
] as const;

/** Until it has a size of its own, what people read grows with the interface, or it would be the smallest in it. */
export function getDefaultFontSize(target: FontTarget, appSize: number): number {
  const { app, [target]: own } = FONT_SIZE_CONFIG;
  return target === 'app' ? app.default : clampFontSize(target, (appSize * own.default) / app.default);
}

export function clampFontSize(target: FontTarget, value: unknown): number {
  const limits = FONT_SIZE_CONFIG[target];
  if (typeof value !== 'number' || Number.isNaN(value)) return limits.default;
  return clamp(Math.round(value), limits.min, limits.max);
}

export function normalizeFontFamily(value: unknown): string {
  return typeof value === 'string' ? value.replace(/[\r\n]+/g, ' ').trim() : DEFAULT_FONT_FAMILY;
}

export function buildFontFamilyValue(target: FontTarget, value: string): string {
  const family = normalizeFontFamily(value);
  if (!family) return '';
  return `"${family.replace(/["\\]/g, '\\$&')}", ${target === 'code' ? 'monospace' : 'sans-serif'}`;
}

export function normalizeFontWeight(value: unknown): string {
  const weight = typeof value === 'string' ? value.trim() : undefined;
  return FONT_WEIGHT_OPTIONS.find((option) => option.value === weight)?.value ?? DEFAULT_FONT_WEIGHT;
}

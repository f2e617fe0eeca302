/*
 * Turns the setting for text size into bytes and holds the fixed limit for pictures.
 */
import { clamp } from '../../base/values/clamp.ts';

const MEBIBYTE = 1024 * 1024;
const DEFAULT_TEXT_SIZE_LIMIT_MB = 1;

export const TEXT_SIZE_LIMIT_KEY = 'preview.textSizeLimitMb';
export const MIN_TEXT_SIZE_LIMIT_MB = 1;
export const MAX_TEXT_SIZE_LIMIT_MB = 100;
export const IMAGE_PREVIEW_LIMIT_BYTES = 20 * MEBIBYTE;

export function clampTextSizeLimitMb(value: unknown): number {
  // No number, NaN and infinity give 1.
  if (typeof value !== 'number' || !Number.isFinite(value)) return DEFAULT_TEXT_SIZE_LIMIT_MB;
  return clamp(value, MIN_TEXT_SIZE_LIMIT_MB, MAX_TEXT_SIZE_LIMIT_MB);
}

export function textSizeLimitBytes(value: unknown): number {
  // Fractions are allowed: 1.1 gives 1,153,434 bytes.
  return Math.round(clampTextSizeLimitMb(value) * MEBIBYTE);
}

/*
 * Writes a place in the list as the text `modifiedAt:id` and reads it back, cutting at the first
 * colon; a missing cursor means START.
 */
import { z } from 'zod';

/** A place in the order "last modified first". */
export interface Place {
  modifiedAt: number;
  id: string;
}

export const START: Place = { modifiedAt: Number.MAX_SAFE_INTEGER, id: '' };

export const cursorSchema = z
  .string()
  .regex(/^\d+:/, 'This is not a cursor')
  .transform((text): Place => ({ modifiedAt: Number.parseInt(text, 10), id: text.slice(text.indexOf(':') + 1) }))
  .default(START);

export function formatCursor({ modifiedAt, id }: Place): string {
  return `${modifiedAt}:${id}`;
}

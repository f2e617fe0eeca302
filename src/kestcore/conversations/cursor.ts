import { z } from 'zod';

/** A place in the order "last modified first". */
export interface Place {
  modifiedAt: number;
  id: string;
}

/** A conversation whose record is still the stored JSON text. */
export interface RecordRow {
  id: string;
  modified_at: number;
  record: string;
}

export interface RecordPage {
  rows: RecordRow[];
  has_more: boolean;
  next_cursor?: string;
}

export const START: Place = { modifiedAt: Number.MAX_SAFE_INTEGER, id: '' };

export const cursorSchema = z
  .string()
  .regex(/^\d+:/, 'This is not a cursor')
  .transform((text): Place => ({ modifiedAt: Number.parseInt(text, 10), id: text.slice(text.indexOf(':') + 1) }))
  .default(START);

/** Selects one row too many, which tells whether more follow. */
export function readRecordPage(limit: number, select: (limit: number) => RecordRow[]): RecordPage {
  const rows = select(limit + 1);
  const last = rows[limit - 1];
  if (rows.length <= limit || !last) return { rows, has_more: false };
  return { rows: rows.slice(0, limit), has_more: true, next_cursor: `${last.modified_at}:${last.id}` };
}

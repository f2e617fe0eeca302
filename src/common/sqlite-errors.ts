import { isRecord } from './values.ts';

const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

export function isDamage(error: unknown): boolean {
  const code = sqliteCodeOf(error);
  return code === SQLITE_CORRUPT || code === SQLITE_NOTADB;
}

export function sqliteCodeOf(error: unknown): number | undefined {
  // The low byte is the primary code; the rest refines it.
  return isRecord(error) && typeof error.errcode === 'number' ? error.errcode & 0xff : undefined;
}

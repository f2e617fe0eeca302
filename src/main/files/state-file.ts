import { readFileSync } from 'node:fs';
import { isRecord, parseJson } from '../../common/values.ts';

/** A small JSON object in which the host remembers something that it can do without. */
export function readStateFile(path: string): Record<string, unknown> {
  try {
    const value = parseJson(readFileSync(path, 'utf8'));
    return isRecord(value) ? value : {};
  } catch {
    // Missing or unreadable, it has nothing to tell.
    return {};
  }
}

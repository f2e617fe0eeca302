import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { dirname } from 'node:path';
import { isRecord, parseJson } from '../../../common/values.ts';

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

/** At once: what is worth remembering often happens just before the process ends. */
export function writeStateFile(path: string, state: object): void {
  const draft = `${path}.${process.pid}.tmp`;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(draft, JSON.stringify(state, null, 2));
  renameSync(draft, path);
}

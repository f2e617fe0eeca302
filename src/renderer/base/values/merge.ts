import { isRecord } from '../../../common/values.ts';

/**
 * What to store after an edit: the value as it is stored by now, with what the person has changed since they opened it.
 * So two windows that change different fields, list entries or keys both win; of one that both changed, the later does.
 */
export function mergeChanges<Value>(opened: Value, edited: Value, stored: Value): Value;
export function mergeChanges(opened: unknown, edited: unknown, stored: unknown): unknown {
  if (isSame(stored, opened)) return edited;
  if (isSame(edited, opened)) return stored;
  if (Array.isArray(opened) && Array.isArray(edited) && Array.isArray(stored)) {
    const has = (list: unknown[], entry: unknown) => list.some((other) => isSame(other, entry));
    const kept = stored.filter((entry) => has(edited, entry) || !has(opened, entry));
    return [...kept, ...edited.filter((entry) => !has(opened, entry) && !has(stored, entry))];
  }
  if (!isRecord(opened) || !isRecord(edited) || !isRecord(stored)) return edited;
  const keys = new Set([...Object.keys(stored), ...Object.keys(edited)]);
  const merged = [...keys].map((key) => [key, mergeChanges(opened[key], edited[key], stored[key])] as const);
  return Object.fromEntries(merged.filter(([, value]) => value !== undefined));
}

function isSame(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

/*
 * Keeps a time in milliseconds for each folder path, as one JSON record in local storage.
 */
import { isRecord, parseJson } from '../../../common/values.ts';
import { readStored, writeStored } from '../../base/platform/local-storage.ts';

const STORAGE_KEY = 'kestui_workspace_update_time';

/** When a conversation was last started in each folder. */
export function readWorkspaceUpdateTimes(): Map<string, number> {
  const stored = parseJson(readStored(STORAGE_KEY) ?? '');
  // Stored content that is no record counts as an empty map, and a time that is no number as 0.
  return new Map(Object.entries(isRecord(stored) ? stored : {}).map(([path, time]) => [path, Number(time) || 0]));
}

export function touchWorkspaceUpdateTime(path: string): void {
  // The whole map is read and written back, so the other folders keep their times.
  writeStored(STORAGE_KEY, JSON.stringify(Object.fromEntries(readWorkspaceUpdateTimes().set(path, Date.now()))));
}

/*
 * Turns paths into chat attachments, gives each attachment a key and merges lists by that key. An
 * attachment is a plain path or a record, and both forms of one file share a key unless the record
 * refers to a project. The merge relies on this to swap a plain path for its fuller record.
 */
import type { FileRef } from '../../../common/records/file.ts';
import { isRecord } from '../../../common/values.ts';
import { getLastSegment } from './file-names.ts';
import { getFileRefKey, isFileRef, makeLocalFileRef } from './file-ref.ts';

export interface SelectedFile {
  path: string;
  name: string;
  /** False for a folder. */
  isFile: boolean;
  relativePath?: string;
  chatRef?: FileRef;
}

/** One attachment of a chat; a text is a plain path. */
export type SelectedFileItem = string | SelectedFile;

export function isSelectedFileItem(value: unknown): value is SelectedFileItem {
  if (!isRecord(value)) return typeof value === 'string';
  const { path, name, isFile, relativePath, chatRef } = value;
  const isNamed = typeof path === 'string' && typeof name === 'string' && typeof isFile === 'boolean';
  const isRelative = relativePath === undefined || typeof relativePath === 'string';
  return isNamed && isRelative && (chatRef === undefined || isFileRef(chatRef));
}

export function toSelectedFileItems(paths: readonly string[]): SelectedFile[] {
  return paths
    .filter(Boolean)
    .map((path) => ({ path, name: getLastSegment(path) || path, isFile: true, chatRef: makeLocalFileRef(path) }));
}

export function getSelectedFileKey(item: SelectedFileItem): string {
  if (typeof item === 'string') return item;
  // A project reference holds a relative path, which may occur under several ids, so the whole
  // reference becomes the key.
  return item.chatRef?.kind === 'project' ? getFileRefKey(item.chatRef) : item.path;
}

/** Answers `current` itself when nothing is new. A full item takes the place of its plain path. */
export function mergeSelectedFiles(
  current: SelectedFileItem[],
  additions: readonly SelectedFileItem[],
): SelectedFileItem[] {
  // A change makes a new array, so the caller's list is not mutated and its identity tells whether
  // anything changed.
  let merged = current;
  for (const addition of additions) {
    const key = getSelectedFileKey(addition);
    if (!key) continue;
    const index = merged.findIndex((item) => getSelectedFileKey(item) === key);
    if (index < 0) merged = [...merged, addition];
    else if (typeof merged[index] === 'string' && typeof addition !== 'string') merged = merged.with(index, addition);
  }
  return merged;
}

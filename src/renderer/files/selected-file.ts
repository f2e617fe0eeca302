/*
 * Turns plain paths into chat attachments and gives each attachment a key by which it can be told
 * apart.
 */
import type { FileRef } from '../../common/records/file.ts';
import { getLastSegment } from './file-names.ts';
import { getFileRefKey, makeLocalFileRef } from './file-ref.ts';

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

/**
 * Empty paths are dropped. Each item is marked as a file without looking at the disk, so folders
 * must not be passed in.
 */
export function toSelectedFileItems(paths: readonly string[]): SelectedFile[] {
  return paths
    .filter(Boolean)
    .map((path) => ({ path, name: getLastSegment(path) || path, isFile: true, chatRef: makeLocalFileRef(path) }));
}

export function getSelectedFileKey(item: SelectedFileItem): string {
  if (typeof item === 'string') return item;
  // A project file is identified by its reference; a text and any other item share the path as
  // key.
  return item.chatRef?.kind === 'project' ? getFileRefKey(item.chatRef) : item.path;
}

/*
 * Builds, recognises and compares file references. A project reference pairs an id with a relative
 * path, while the upload and local kinds hold one path. Sets, maps and deduplication all compare
 * references through one string key.
 */
import type { FileRef } from '../../../common/records/file.ts';
import { isRecord } from '../../../common/values.ts';

export function makeProjectFileRef(pe_id: string, relative_path: string): FileRef {
  return { kind: 'project', pe_id, relative_path };
}

export function makeUploadFileRef(path: string): FileRef {
  return { kind: 'upload', path };
}

export function makeLocalFileRef(path: string): FileRef {
  return { kind: 'local', path };
}

export function getFileRefPath(ref: FileRef): string {
  return ref.kind === 'project' ? ref.relative_path : ref.path;
}

/** Identifies a reference in sets and maps. */
export function getFileRefKey(ref: FileRef): string {
  // The kind comes first, so an upload and a local file at `/a` get different keys. NUL cannot
  // occur in a file path, so joined parts do not run together.
  return (ref.kind === 'project' ? [ref.kind, ref.pe_id, ref.relative_path] : [ref.kind, ref.path]).join('\0');
}

export function isFileRef(value: unknown): value is FileRef {
  if (!isRecord(value)) return false;
  if (value.kind === 'project') return typeof value.pe_id === 'string' && typeof value.relative_path === 'string';
  return (value.kind === 'upload' || value.kind === 'local') && typeof value.path === 'string';
}

/** The first of equal references is kept. */
export function dedupeFileRefs(refs: readonly FileRef[]): FileRef[] {
  return [...new Map(refs.map((ref) => [getFileRefKey(ref), ref])).values()];
}

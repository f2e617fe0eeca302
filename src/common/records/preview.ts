import type { FileRef } from './file.ts';

export const PREVIEW_CONTENT_TYPES = [
  'markdown',
  'html',
  'code',
  'csv',
  'diff',
  'browser',
  'image',
  'pdf',
  'word',
  'excel',
  'ppt',
  'unsupported',
  'url',
] as const;

export type PreviewContentType = (typeof PREVIEW_CONTENT_TYPES)[number];

/** Why a file could not be read. */
export const READ_FAILURES = [
  'folder',
  'not_found',
  'forbidden',
  'sandbox',
  'timeout',
  'too_large',
  'unknown',
] as const;

export type ReadFailure = (typeof READ_FAILURES)[number];

export interface PreviewTabMetadata {
  title?: string;
  file_name?: string;
  fileRef?: FileRef;
  /** The path as the opener knows it. Live content is matched on it. */
  file_path?: string;
  workspace?: string;
  language?: string;
  targetLine?: number;
  targetColumn?: number;
  /** When that line was asked for: each time, the view goes there once. */
  targetedAtMs?: number;
  /** Absent counts as editable. */
  editable?: boolean;
  oversized?: boolean;
  sizeBytes?: number;
  thresholdBytes?: number;
  /** The stamp of the version that the tab's text started from. A save over any other version is refused. */
  lastModified?: number;
  /** It could not be read when the tab was opened. */
  missingFile?: boolean;
  readFailure?: ReadFailure;
  /** The content is only a part of the file. */
  truncated?: boolean;
  agentActive?: boolean;
  favicon?: string;
}

/** An agent asks for a tab in the set of its conversation, which these two name. */
export interface PreviewRequest {
  content: string;
  content_type: string;
  metadata?: Record<string, unknown>;
  project_id?: string | null;
  workspace?: string;
}

/** The stamp of a file that does not exist: a save with it creates the file, and replaces none. */
export const ABSENT_FILE_STAMP = 0;

/** A text file that an agent has just written or deleted. */
export interface LiveFileContent {
  file_path: string;
  content: string;
  operation: 'write' | 'delete';
  last_modified: number;
}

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

export interface PreviewTabMetadata {
  title?: string;
  file_name?: string;
  fileRef?: FileRef;
  /** As the opener knows it. Live content is matched on it. */
  file_path?: string;
  workspace?: string;
  language?: string;
  targetLine?: number;
  targetColumn?: number;
  /** Absent counts as editable. */
  editable?: boolean;
  oversized?: boolean;
  sizeBytes?: number;
  thresholdBytes?: number;
  /** The stamp of the version that the tab's text started from. A save over any other version is refused. */
  lastModified?: number;
  missingFile?: boolean;
  /** The content is only a part of the file. */
  truncated?: boolean;
  agentActive?: boolean;
  favicon?: string;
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

/*
 * Fetches a file's facts and content for the preview and sorts failures into kinds that the
 * interface can explain. `readFileForPreview` asks for the metadata first, because size and type
 * decide whether the content is fetched at all. `readStamp` asks for the metadata alone, to
 * compare with a stamp taken earlier. Failures stay raw errors until a caller has them classified.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { ABSENT_FILE_STAMP, type PreviewContentType, type ReadFailure } from '../../../common/records/preview.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { getClientSetting } from '../settings/client-setting.ts';
import { BINARY_PREVIEW_TYPES } from './file-types.ts';
import { IMAGE_PREVIEW_LIMIT_BYTES, TEXT_SIZE_LIMIT_KEY, textSizeLimitBytes } from './size-limit.ts';

/**
 * Holds for reading text only; pictures and metadata are waited for without it.
 */
const FILE_READ_TIMEOUT_MS = 5_000;

export interface PreviewReadResult {
  content: string;
  /**
   * When true, `content` is empty because nothing was read.
   */
  oversized: boolean;
  sizeBytes: number;
  /**
   * Undefined for the binary types, which have no limit here.
   */
  thresholdBytes?: number;
  lastModified: number;
}

/**
 * A folder is recognised by its error class in `explainReadFailure`, not by
 * `classifyPreviewError`.
 */
export type PreviewErrorKind = Exclude<ReadFailure, 'folder'>;

/** There is no text in it to read. */
export class FolderError extends Error {}

/**
 * A code that is not listed falls back to the HTTP status and then to the words of the message.
 */
const KINDS_BY_CODE: Record<string, PreviewErrorKind> = {
  PATH_OUTSIDE_SANDBOX: 'sandbox',
  FILE_NOT_FOUND: 'not_found',
  NOT_FOUND: 'not_found',
  FORBIDDEN: 'forbidden',
  PAYLOAD_TOO_LARGE: 'too_large',
  TIMEOUT: 'timeout',
  QUIREVO_PORT_TIMEOUT: 'timeout',
};

const MESSAGE_KEYS = {
  sandbox: 'conversation.workspace.preview.errors.outsideSandbox',
  not_found: 'conversation.workspace.preview.errors.notFound',
  forbidden: 'conversation.workspace.preview.errors.forbidden',
  timeout: 'conversation.workspace.preview.errors.timeout',
  too_large: 'conversation.workspace.contextMenu.previewFailed',
  unknown: 'conversation.workspace.contextMenu.previewFailed',
} as const;

/** The stamp is taken before the content: a write in between then refuses a save, instead of being overwritten by it. */
export async function readFileForPreview(file: FileRef, type: PreviewContentType): Promise<PreviewReadResult> {
  // Asked together to save a round trip. Only a failure of the metadata rejects.
  const [{ size, lastModified, isDirectory }, limit] = await Promise.all([
    ipcBridge.fs.getContentMetadata.invoke({ file }),
    // Without the setting the default limit holds.
    getClientSetting(TEXT_SIZE_LIMIT_KEY).catch(() => undefined),
  ]);
  if (isDirectory) throw new FolderError('It is a folder');
  const thresholdBytes = previewLimitForType(type, textSizeLimitBytes(limit));
  // A file of exactly the limit is still read: with 1 MiB, 1,048,576 bytes pass and 1,048,577 do
  // not.
  const oversized = thresholdBytes !== undefined && size > thresholdBytes;
  // Empty content alone does not mean too large: binary types give it at every size.
  const content = oversized || BINARY_PREVIEW_TYPES.includes(type) ? '' : await readContent(file, type);
  return { content, oversized, sizeBytes: size, thresholdBytes, lastModified };
}

export async function readContent(file: FileRef, type: PreviewContentType): Promise<string> {
  if (type === 'image') return (await ipcBridge.fs.readContent.invoke({ file, encoding: 'dataurl' })) ?? '';
  const late = Promise.withResolvers<never>();
  // `classifyPreviewError` finds the word "timeout" in this message; without it the kind would be
  // "unknown".
  const timer = setTimeout(() => late.reject(new Error('File read timeout')), FILE_READ_TIMEOUT_MS);
  try {
    // The race only stops the waiting. The request itself goes on, and its late answer is dropped.
    return (await Promise.race([ipcBridge.fs.readContent.invoke({ file, encoding: 'utf8' }), late.promise])) ?? '';
  } finally {
    clearTimeout(timer);
  }
}

/** Nothing when nobody can say. */
export function readStamp(file: FileRef): Promise<number | undefined> {
  // A deleted file gets a stamp of its own, so it counts as changed. Other failures give
  // undefined, which callers can treat as no news.
  return ipcBridge.fs.getContentMetadata.invoke({ file }).then(
    ({ lastModified }) => lastModified,
    (error: unknown) => (classifyPreviewError(error) === 'not_found' ? ABSENT_FILE_STAMP : undefined),
  );
}

/**
 * The most exact source comes first: the code, then status 404, then the message. An unlisted code
 * with status 404 gives "not_found". An absent error counts as "not_found" too.
 */
export function classifyPreviewError(error: unknown): PreviewErrorKind {
  if (error === null || error === undefined) return 'not_found';
  const kind = isBackendHttpError(error) && (KINDS_BY_CODE[error.code] ?? (error.status === 404 && 'not_found'));
  if (kind) return kind;
  const text = getErrorMessage(error);
  if (/timeout/i.test(text)) return 'timeout';
  return /too large|exceeds/i.test(text) ? 'too_large' : 'unknown';
}

export function previewErrorMessageKey(kind: PreviewErrorKind) {
  return MESSAGE_KEYS[kind];
}

/**
 * The class is checked first, since the message of a `FolderError` would be classified as
 * "unknown".
 */
export function explainReadFailure(error: unknown): ReadFailure {
  return error instanceof FolderError ? 'folder' : classifyPreviewError(error);
}

/** The backend refuses to read bytes as text that a save would destroy. */
export function isNotText(error: unknown): boolean {
  // `openFileInPreview` treats this as an answer about the file, not as a failure.
  return isBackendHttpError(error) && error.code === 'FILE_NOT_TEXT';
}

function previewLimitForType(type: PreviewContentType, textLimitBytes: number): number | undefined {
  if (BINARY_PREVIEW_TYPES.includes(type)) return undefined;
  return type === 'image' ? IMAGE_PREVIEW_LIMIT_BYTES : textLimitBytes;
}

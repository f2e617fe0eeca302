import { mkdirSync, type Stats, statSync, utimesSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { ABSENT_FILE_STAMP } from '../../../common/records/preview.ts';
import { ANSWER_LIMIT_MS, askDrive } from '../../base/ask-drive.ts';
import { ApiError } from '../../base/errors.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { decodeText, encodeText } from './encoding.ts';
import { unlessUnreadable } from './failures.ts';
import { mediaTypeOf } from './media-types.ts';

/** Content travels as JSON; larger files are streamed. */
const MAX_READ_BYTES = 64 * 1024 * 1024;
/** A slower drive is as good as none. */
const SLOWEST_BYTES_PER_MS = 50;

export async function readText(path: string): Promise<string> {
  const read = await decodeText(await readWhole(path));
  // Shown as text and saved again, such a file would be destroyed.
  if (!read) throw new ApiError('FILE_NOT_TEXT', `${basename(path)} is not a text file`);
  return read.text;
}

export async function readDataUrl(path: string): Promise<string> {
  return toDataUrl(await readWhole(path), mediaTypeOf(path));
}

export function toDataUrl(bytes: Buffer, mediaType: string): string {
  return `data:${mediaType};base64,${bytes.toString('base64')}`;
}

export async function readMetadata(path: string) {
  const status = await askDrive(path, () => stat(path));
  return {
    name: basename(path),
    path,
    size: status.size,
    type: status.isDirectory() ? 'inode/directory' : mediaTypeOf(path),
    last_modified: lastModifiedOf(status),
    is_directory: status.isDirectory(),
  };
}

/**
 * In the encoding that the file has. With `expectedVersion`, the `last_modified` that the writer saw, a file that has
 * changed since is left alone.
 */
export async function writeText(path: string, text: string, expectedVersion?: string): Promise<true> {
  const bytes = await unlessUnreadable(readWhole(path));
  const content = await encodeText(text, bytes && (await decodeText(bytes)));
  // Nothing waits from here on, so that two writers cannot both pass the comparison.
  const before = statSync(path, { throwIfNoEntry: false });
  if (before) requireRegular(path, before);
  if (
    expectedVersion !== undefined &&
    String(before ? lastModifiedOf(before) : ABSENT_FILE_STAMP) !== expectedVersion
  ) {
    throw new ApiError('CONFLICT', `${basename(path)} has changed since it was read`);
  }
  mkdirSync(dirname(path), { recursive: true });
  replaceFile(path, content);
  if (before && lastModifiedOf(statSync(path)) <= lastModifiedOf(before)) {
    // File times are coarse, and the new content must not pass for the old.
    utimesSync(path, before.atime, new Date(lastModifiedOf(before) + 1));
  }
  return true;
}

/** Opening a pipe or a device could wait, or read, for ever. */
export async function statRegularFile(path: string): Promise<Stats> {
  const status = await askDrive(path, () => stat(path));
  requireRegular(path, status);
  return status;
}

export async function readWhole(path: string): Promise<Buffer> {
  const { size } = await statRegularFile(path);
  if (size > MAX_READ_BYTES) throw new ApiError('PAYLOAD_TOO_LARGE', `${basename(path)} is too large to open`);
  return askDrive(path, () => readFile(path), ANSWER_LIMIT_MS + size / SLOWEST_BYTES_PER_MS);
}

function requireRegular(path: string, status: Stats): void {
  if (!status.isFile()) throw new ApiError('BAD_REQUEST', `${path} is not a file`);
}

function lastModifiedOf(status: Stats): number {
  return Math.round(status.mtimeMs);
}

import { getBaseUrl } from '../../../common/backend-client/address.ts';
import type { FileRef } from '../../../common/records/file.ts';

/** The address at which the backend serves a file's bytes. With a name, a viewer that saves the file calls it so. */
export function buildFileStreamUrl(file: FileRef, name = ''): string {
  const end = name && `/${encodeURIComponent(name)}`;
  return `${getBaseUrl()}/api/fs/stream${end}?${new URLSearchParams(file)}`;
}

/** The address of a small copy of a picture. */
export function buildThumbnailUrl(file: FileRef): string {
  return `${getBaseUrl()}/api/fs/thumbnail?${new URLSearchParams(file)}`;
}

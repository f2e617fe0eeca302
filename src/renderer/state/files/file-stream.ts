import { getBaseUrl } from '../../../common/backend-client/address.ts';
import type { FileRef } from '../../../common/records/file.ts';

/** The address at which the backend serves a file's bytes. */
export function buildFileStreamUrl(file: FileRef): string {
  return `${getBaseUrl()}/api/fs/stream?${new URLSearchParams(file)}`;
}

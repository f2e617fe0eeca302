import { getBaseUrl } from '../../../common/backend-client/address.ts';
import { MAX_UPLOAD_BYTES } from '../../../common/records/file.ts';
import { errorMessage, isRecord, parseJson } from '../../../common/values.ts';
import { toast } from '../../base/kit/feedback.ts';
import { formatBytes } from '../../base/language/format.ts';
import { i18n } from '../../base/language/i18n.ts';
import { registerUpload, type UploadSource } from './upload-tracker.ts';

export const UPLOAD_ABORTED_MESSAGE = 'Upload aborted';
export const FILE_TOO_LARGE = 'FILE_TOO_LARGE';

export interface DroppedFileInfo extends Pick<File, 'name' | 'size' | 'type' | 'lastModified'> {
  /** Where the backend stored it. */
  path: string;
}

/** Uploads one file after the other. A file that fails is named and left out. */
export async function processDroppedFiles(
  files: Iterable<File>,
  conversationId: string | undefined,
  source: UploadSource = 'sendbox',
): Promise<DroppedFileInfo[]> {
  const stored: DroppedFileInfo[] = [];
  for (const file of files) {
    const { name, size, type, lastModified } = file;
    const upload = registerUpload({ name, size, source, conversationId: conversationId || undefined });
    try {
      stored.push({ name, size, type, lastModified, path: await uploadFile(file, conversationId, upload) });
    } catch (error) {
      if (upload.signal.aborted) continue;
      console.error('Failed to upload file:', error);
      toast.error(explainUploadFailure(file, error));
    } finally {
      upload.finish();
    }
  }
  return stored;
}

/** A proxy on the way may have a smaller limit than ours. */
export function explainUploadFailure({ name, size }: Pick<File, 'name' | 'size'>, error: unknown): string {
  if (errorMessage(error) !== FILE_TOO_LARGE) return `${i18n.t('common.fileAttach.failed')}: ${name}`;
  if (size <= MAX_UPLOAD_BYTES) return `${name}: ${i18n.t('common.tooLargeForProxy')}`;
  return i18n.t('common.fileAttach.tooLarge', { name, limit: formatBytes(MAX_UPLOAD_BYTES, i18n.language, 0) });
}

/** Answers the stored path. */
export async function uploadFile(
  file: File,
  conversationId: string | undefined,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?(percent: number): void } = {},
): Promise<string> {
  if (signal?.aborted) throw new Error(UPLOAD_ABORTED_MESSAGE);
  const form = new FormData();
  form.append('file', file);
  if (conversationId) form.append('conversation_id', conversationId);

  // `fetch` does not tell how much of a body has been sent.
  const request = new XMLHttpRequest();
  const abort = () => request.abort();
  signal?.addEventListener('abort', abort);
  await new Promise((resolve, reject) => {
    request.upload.onprogress = ({ lengthComputable, loaded, total }) => {
      if (lengthComputable) onProgress?.(Math.round((loaded / total) * 100));
    };
    request.onload = resolve;
    request.onerror = () => reject(new Error('Upload failed: network error'));
    request.onabort = () => reject(new Error(UPLOAD_ABORTED_MESSAGE));
    request.open('POST', `${getBaseUrl()}/api/fs/upload`);
    request.send(form);
  }).finally(() => signal?.removeEventListener('abort', abort));
  return readUploadAnswer(request);
}

export function readUploadAnswer(response: Pick<XMLHttpRequest, 'status' | 'statusText' | 'responseText'>): string {
  const { status, statusText, responseText } = response;
  if (status === 413) throw new Error(FILE_TOO_LARGE);
  if (status < 200 || status > 299) throw new Error(`Upload failed: ${status} ${statusText}`);
  const answer = parseJson(responseText);
  if (answer === undefined) throw new Error('Upload failed: invalid server response');
  if (isRecord(answer) && answer.success === true && typeof answer.data === 'string' && answer.data) return answer.data;
  throw new Error('Upload failed: server returned unsuccessful response');
}

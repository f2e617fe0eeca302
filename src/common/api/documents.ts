import { httpPost, type OpenParams } from '../backend-client/descriptors.ts';
import { wsEmitter } from '../backend-client/realtime.ts';
import type { FileRef } from '../records/file.ts';

type OfficeFile = { file_path?: string; file?: FileRef };

export const document = {
  convert: httpPost<unknown, OpenParams>('/api/document/convert'),
};

export const pptPreview = officePreview('ppt-preview');
export const wordPreview = officePreview('word-preview');
export const excelPreview = officePreview('excel-preview');

export const fileStream = {
  contentUpdate: wsEmitter<{ file_path: string; content: string; operation: string }>('fileStream.contentUpdate'),
};

export const preview = {
  open: wsEmitter<{ content: string; content_type: string; metadata?: Record<string, unknown> }>('preview.open'),
};

function officePreview(name: string) {
  return {
    start: httpPost<{ url?: string; error?: string }, OfficeFile & { workspace?: string }>(
      `/api/${name}/start`,
      ({ file_path = '', workspace, file }) => ({ file_path, workspace, file }),
    ),
    stop: httpPost<void, OfficeFile>(`/api/${name}/stop`, ({ file_path = '', file }) => ({ file_path, file })),
    status: wsEmitter<{ state: string }>(`${name}.status`),
  };
}

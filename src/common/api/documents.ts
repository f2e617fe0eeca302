/*
 * Describes document conversion, the office previews with their start, stop and status, and the
 * events for file content and for opening a preview.
 */
import { httpPost, type OpenParams } from '../backend-client/descriptors.ts';
import type { FileRef } from '../records/file.ts';
import { backendEvent } from './emitters.ts';

type OfficeFile = { file_path?: string; file?: FileRef };

export const document = {
  convert: httpPost<unknown, OpenParams>('/api/document/convert'),
};

/**
 * These calls run while the module loads, before the line that declares officePreview. That works
 * because function declarations are hoisted; a const arrow function in its place would throw here.
 */
export const pptPreview = officePreview('ppt-preview');
export const wordPreview = officePreview('word-preview');
export const excelPreview = officePreview('excel-preview');

export const fileStream = {
  contentUpdate: backendEvent('fileStream.contentUpdate'),
};

export const preview = {
  open: backendEvent('preview.open'),
};

/**
 * The name fills both the two addresses and the event, so ppt-preview listens to
 * ppt-preview.status.
 */
function officePreview(name: 'ppt-preview' | 'word-preview' | 'excel-preview') {
  return {
    start: httpPost<{ url?: string; error?: string }, OfficeFile & { workspace?: string }>(
      `/api/${name}/start`,
      ({ file_path = '', workspace, file }) => ({ file_path, workspace, file }),
    ),
    stop: httpPost<void, OfficeFile>(`/api/${name}/stop`, ({ file_path = '', file }) => ({ file_path, file })),
    status: backendEvent(`${name}.status`),
  };
}

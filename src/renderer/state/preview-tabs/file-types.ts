import { findContentType } from '../../../common/preview-extensions.ts';
import type { PreviewContentType } from '../../../common/records/preview.ts';
import { getExtensionWithDot } from '../files/file-names.ts';
import type { PreviewTab } from './tab.ts';

export interface FileTypeInfo {
  contentType: PreviewContentType;
  editable: boolean;
  language: string;
}

export const DOCUMENT_PREVIEW_TYPES: readonly PreviewContentType[] = ['word', 'ppt', 'pdf', 'excel'];
/** Their content is never read: a viewer gets at the file by itself. */
export const BINARY_PREVIEW_TYPES: readonly PreviewContentType[] = [...DOCUMENT_PREVIEW_TYPES, 'unsupported'];
export const EDITABLE_PREVIEW_TYPES: readonly PreviewContentType[] = ['markdown', 'html', 'code', 'csv'];

/** A tab whose viewer alone knows where the reader is, and what a form holds. */
export function isDocument({ content_type, metadata }: Pick<PreviewTab, 'content_type' | 'metadata'>): boolean {
  return DOCUMENT_PREVIEW_TYPES.includes(content_type) && !metadata?.missingFile;
}

/** In lower case, without the dot. */
export function getFileExtension(name: string): string {
  return getExtensionWithDot(name).slice(1);
}

export function getPreviewContentType(name: string): PreviewContentType {
  return findContentType(getFileExtension(name));
}

/** Here a name without a dot is its own extension, which gives a Makefile its language. */
export function getFileTypeInfo(name: string): FileTypeInfo {
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  const contentType = findContentType(extension);
  const language = contentType === 'code' || contentType === 'unsupported' ? extension || 'text' : contentType;
  return { contentType, editable: EDITABLE_PREVIEW_TYPES.includes(contentType), language };
}

/** Whether a tab of this type holds the text of its file. */
export function holdsText(type: PreviewContentType): boolean {
  return type === 'diff' || EDITABLE_PREVIEW_TYPES.includes(type);
}

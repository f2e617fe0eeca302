import { PREVIEW_CONTENT_TYPES, type PreviewContentType } from './records/preview.ts';

const PREVIEW_EXTENSION_MAP: Partial<Record<PreviewContentType, readonly string[]>> = {
  markdown: ['md', 'markdown', 'mdown', 'mkd'],
  html: ['html', 'htm'],
  pdf: ['pdf'],
  word: ['docx'],
  ppt: ['pptx'],
  excel: ['xlsx'],
  csv: ['csv'],
  image: ['png', 'jpg', 'jpeg', 'gif', 'svg', 'webp', 'bmp', 'ico', 'tif', 'tiff', 'avif'],
  diff: ['diff', 'patch'],
  unsupported: ['doc', 'xls', 'ppt', 'odt', 'ods', 'odp', 'docm', 'xlsm', 'pptm', 'heic'],
};

/** The extension is in lower case, without its dot. */
export function findContentType(extension: string): PreviewContentType {
  return PREVIEW_CONTENT_TYPES.find((type) => PREVIEW_EXTENSION_MAP[type]?.includes(extension)) ?? 'code';
}

import { withoutUploadSuffix } from '../../../common/records/file.ts';

export const IMAGE_EXTENSIONS = '.jpg .jpeg .png .gif .bmp .webp .svg'.split(' ');
export const AUDIO_EXTENSIONS = '.mp3 .wav .m4a .ogg .flac'.split(' ');
export const DOCUMENT_EXTENSIONS = '.pdf .doc .docx .pptx .xlsx .odt .odp .ods'.split(' ');
export const TEXT_EXTENSIONS = [
  ...'.txt .md .json .xml .csv .log .js .ts .jsx .tsx .html .css .scss'.split(' '),
  ...'.py .java .cpp .c .h .go .rs .yml .yaml .toml .ini .conf .config'.split(' '),
];
/** The kinds that we know by name. Any other file may be attached too. */
export const SUPPORTED_FILE_EXTENSIONS = [
  ...IMAGE_EXTENSIONS,
  ...AUDIO_EXTENSIONS,
  ...DOCUMENT_EXTENSIONS,
  ...TEXT_EXTENSIONS,
];

/** In lower case; empty for a name without a dot. */
export function getExtensionWithDot(name: string): string {
  return name.includes('.') ? name.slice(name.lastIndexOf('.')).toLowerCase() : '';
}

/** Empty for a path that ends in a separator. */
export function getLastSegment(path: string): string {
  return path.split(/[/\\]/).at(-1) ?? '';
}

/** The name of a folder, whatever separators follow it. */
export function getPathBaseName(path: string): string {
  return path.split(/[/\\]/).findLast(Boolean) ?? path;
}

export function getDisplayFileName(path: string): string {
  return withoutUploadSuffix(getLastSegment(path));
}

/** @public For a view that names several files in one text. */
export function getDisplayFileNames(paths: readonly string[]): string[] {
  return paths.map(getDisplayFileName);
}

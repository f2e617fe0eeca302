/*
 * Finds the icon name for a file by its extension. The table is keyed by icon and is turned inside
 * out once, when the module loads, into a map from dotted extension to icon, so a lookup is a
 * single map read.
 */
import { getExtensionWithDot } from '../../../state/files/file-names.ts';

/**
 * One space parts the extensions. Were one listed under two icons, the later icon would win, since
 * later map entries overwrite earlier ones.
 */
const EXTENSIONS_BY_ICON = {
  typescript: 'ts mts cts',
  'typescript-react': 'tsx',
  javascript: 'js mjs cjs',
  'javascript-react': 'jsx',
  json: 'json',
  html: 'html htm',
  css: 'css',
  sass: 'scss sass',
  vue: 'vue',
  markdown: 'md markdown mdown mkd',
  text: 'txt',
  log: 'log',
  xml: 'xml',
  yaml: 'yaml yml',
  toml: 'toml',
  config: 'ini cfg conf',
  database: 'sql',
  diff: 'diff patch',
  pdf: 'pdf',
  'ms-word': 'doc docx odt',
  'ms-excel': 'xls xlsx ods csv',
  'ms-powerpoint': 'ppt pptx odp',
  image: 'png jpg jpeg gif bmp ico tif tiff avif webp',
  svg: 'svg',
  python: 'py',
  go: 'go',
  rust: 'rs',
  java: 'java',
  c: 'c',
  'c-header': 'h',
  cpp: 'cpp cc cxx hpp',
  csharp: 'cs',
  php: 'php',
  ruby: 'rb',
  swift: 'swift',
  kotlin: 'kt kts',
  bash: 'sh bash zsh',
  git: 'gitignore gitattributes gitmodules',
  zip: 'zip tar gz rar 7z',
  video: 'mp4 mov avi mkv webm',
  audio: 'mp3 wav flac ogg m4a',
  font: 'ttf otf woff woff2',
  binary: 'exe bin dll so dylib wasm',
};

/**
 * For example, 'kt kts' under kotlin becomes the two keys ".kt" and ".kts".
 */
const FILE_ICON_MAP = new Map<string, string>(
  Object.entries(EXTENSIONS_BY_ICON).flatMap(([icon, extensions]) =>
    extensions.split(' ').map((extension) => [`.${extension}`, icon] as const),
  ),
);

export function getFileIconName(name: string): string {
  // The match is exact, and an extension that is not in the table gets the plain 'file' icon.
  return FILE_ICON_MAP.get(getExtensionWithDot(name)) ?? 'file';
}

/*
 * Decides which open tab already shows what is about to be opened, and what a tab is called.
 * Identity comes from the file reference if there is one, otherwise from a hash of the content for
 * mermaid diagrams and diffs. Anything else has no identity and gets no match.
 */
import type { PreviewContentType, PreviewTabMetadata } from '../../../../common/records/preview.ts';
import { getLastSegment } from '../../files/file-names.ts';
import { getFileRefKey, getFileRefPath } from '../../files/file-ref.ts';
import { NEW_TAB_TITLE } from '../browser-tabs.ts';
import type { PreviewTab } from '../tab.ts';

const DEFAULT_TITLES: Partial<Record<PreviewContentType, string>> = {
  markdown: 'Markdown',
  diff: 'Diff',
  code: 'Code',
  image: 'Image',
  browser: NEW_TAB_TITLE,
};

/** The tab that shows the same file, or the same generated diagram or diff. */
export function findTab(
  tabs: readonly PreviewTab[],
  type: PreviewContentType,
  content: string,
  metadata?: PreviewTabMetadata,
): PreviewTab | undefined {
  const wanted = type === 'browser' ? undefined : identify(type, content, metadata);
  // Without this return, undefined would equal undefined below and match the first tab of the same
  // type that has no identity either.
  if (!wanted) return undefined;
  return tabs.find((tab) => tab.content_type === type && identify(type, tab.content, tab.metadata) === wanted);
}

export function getTabTitle(type: PreviewContentType, metadata?: PreviewTabMetadata): string {
  // A file may well be called "Reading list.md".
  if (
    metadata?.fileRef &&
    metadata.file_name &&
    metadata.file_name === getLastSegment(getFileRefPath(metadata.fileRef))
  ) {
    return metadata.file_name;
  }
  const given = stripFileActionPrefix(metadata?.file_name) || stripFileActionPrefix(metadata?.title);
  // An empty name falls through to the next choice: a code tab with no name but the language
  // "python" is called "python".
  return given || (type === 'code' && metadata?.language) || DEFAULT_TITLES[type] || 'Preview';
}

function identify(type: PreviewContentType, content: string, metadata?: PreviewTabMetadata): string | undefined {
  return metadata?.fileRef ? getFileRefKey(metadata.fileRef) : getPreviewDedupeKey(type, content, metadata);
}

function getPreviewDedupeKey(type: PreviewContentType, content: string, metadata?: PreviewTabMetadata) {
  if (type === 'markdown' && content.startsWith('```mermaid')) return `mermaid\0${fnv1aHex(content)}`;
  // The file name is part of the key, so equal diffs of two files stay two tabs.
  if (type === 'diff' && content) return `diff\0${metadata?.file_name?.trim() ?? ''}\0${fnv1aHex(content)}`;
  return undefined;
}

function fnv1aHex(text: string): string {
  let hash = 2166136261;
  // Math.imul keeps the low 32 bits; a plain product could pass 2^53 and lose digits.
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  // The shift makes a negative hash unsigned, so -1 gives "ffffffff", and 255 is padded to
  // "000000ff".
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** Openers pass on a tool's title, such as "Reading notes.md". */
function stripFileActionPrefix(text = ''): string {
  return /(?:Writing to|Reading|Creating|Updating)\s+(.+)/is.exec(text)?.[1] ?? text;
}

/*
 * Chooses among the versions of an artifact and decides from a file's name and media type how it
 * can be read and shown. The checks for text, markdown and tables compare the media type in lower
 * case and without parameters, and accept a telling name as well, since either may be
 * uninformative. artifactContentType builds on them to pick a kind of preview.
 */
import type { TFunction } from 'i18next';
import type { ArtifactPayload, ArtifactVersion } from '../../../../common/records/artifact.ts';
import type { PreviewContentType } from '../../../../common/records/preview.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';
import { getPreviewContentType } from '../../../state/preview-tabs/file-types.ts';

type FileType = Pick<ArtifactVersion, 'file_name' | 'mime_type'>;

/**
 * Matches endings such as ":12", ":12:3", "#L3" and "#L3-L9". None of these shared patterns has
 * the g flag, so test() carries no position from one call to the next.
 */
const LINE_REFERENCE = /(:\d+(:\d+)?|[#:]L\d+(-L?\d+)?)$/i;
const MARKDOWN_NAME = /\.(md|markdown|mdown|mkd)$/i;
const UNSUPPORTED_EXTENSIONS = `pdf doc docx docm odt rtf pages xls xlsx xlsm ods numbers ppt pptx pptm odp key
  zip 7z rar tar gz tgz bz2 xz mp3 wav m4a flac aac ogg opus mp4 mov m4v webm mkv avi`.split(/\s+/);
/**
 * The text/ branch needs only the prefix, while the application/ branch must match to the end:
 * "application/ld+json" passes through the optional part before the plus sign.
 */
const TEXT_TYPE = /^(text\/|application\/(([^/]+\+)?(json|xml)|javascript|csv)$)/;

/** The wanted version, else the one in use; the last when that is not among them. */
export function pickVersion(payload: ArtifactPayload, wantedId: string | undefined): ArtifactVersion | undefined {
  // With versions v1, v2 and v3 and v2 adopted, no wanted id gives v2, but an unknown wanted id
  // gives v3, not the adopted one. An empty list gives undefined.
  const id = wantedId ?? payload.adopted_version_id;
  return payload.versions.find(({ version_id }) => version_id === id) ?? payload.versions.at(-1);
}

export function listVersionOptions({ versions, adopted_version_id }: ArtifactPayload, t: TFunction) {
  // The number is the position in the list, counted from 1, so reordering the versions would
  // rename them.
  return versions.map(({ version_id }, index) => {
    const name = t('conversation.taskSurface.version', { number: index + 1 });
    const label = version_id === adopted_version_id ? `${name} · ${t('conversation.taskSurface.adopted')}` : name;
    return { value: version_id, label };
  });
}

export function getMediaKind({ mime_type }: FileType): 'image' | 'video' | undefined {
  return (['image', 'video'] as const).find((kind) => mime_type.startsWith(`${kind}/`));
}

export function isTextArtifactVersion(file: FileType): boolean {
  const type = baseMimeType(file);
  // Must come before the tests below: a document named "a.docx" but sent as text/plain would pass
  // as text, and so would an officedocument type that ends in "+xml".
  if (/\.(xls[xm]?|docx?|pptx?)$/i.test(file.file_name) || type.includes('officedocument')) return false;
  return TEXT_TYPE.test(type) || /\.[ct]sv$/i.test(file.file_name) || MARKDOWN_NAME.test(file.file_name);
}

export function isMarkdownVersion(file: FileType): boolean {
  return MARKDOWN_NAME.test(file.file_name) || /^text\/(x-)?markdown$/.test(baseMimeType(file));
}

export function isDelimitedVersion(file: FileType): boolean {
  return (
    /\.[ct]sv$/i.test(file.file_name) || /^(text|application)\/(csv|tab-separated-values)$/.test(baseMimeType(file))
  );
}

/** By its name, and where that says nothing, by its media type. */
export function artifactContentType(file: FileType): PreviewContentType {
  const byName = getPreviewContentType(file.file_name);
  // The answer 'code' is taken as no answer, and the checks below go on: a file named "report" of
  // type text/csv then ends as 'csv'.
  if (byName !== 'code') return byName;
  const isKnownBinary = UNSUPPORTED_EXTENSIONS.includes(artifactFileExtension(file.file_name));
  if (isKnownBinary || /^(audio|video)\//.test(baseMimeType(file))) return 'unsupported';
  if (isDelimitedVersion(file)) return 'csv';
  return isMarkdownVersion(file) ? 'markdown' : 'code';
}

/** In lower case, without the dot, and without a line reference after it. */
export function artifactFileExtension(name: string): string {
  // "a.TS:12:3" loses ":12:3" and gives "ts". A character is required before the dot, so ".env"
  // has no extension, and the last path segment is taken so that a dot in a folder name does not
  // count.
  return /.\.([^.]+)$/.exec(getLastSegment(name.replace(LINE_REFERENCE, '')))?.[1]?.toLowerCase() ?? '';
}

function baseMimeType({ mime_type }: FileType): string {
  // "Application/LD+JSON; charset=utf-8" becomes "application/ld+json". The s flag lets the cut
  // run across line breaks.
  return mime_type.replace(/;.*/s, '').trim().toLowerCase();
}

import type { TFunction } from 'i18next';
import type { ArtifactPayload, ArtifactVersion } from '../../../../common/records/artifact.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';

type FileType = Pick<ArtifactVersion, 'file_name' | 'mime_type'>;

const LINE_REFERENCE = /(:\d+(:\d+)?|[#:]L\d+(-L?\d+)?)$/i;
const MARKDOWN_NAME = /\.(md|markdown|mdown|mkd)$/i;
const TEXT_TYPE = /^(text\/|application\/(([^/]+\+)?(json|xml)|javascript|csv)$)/;

/** The wanted version, else the one in use; the last when that is not among them. */
export function pickVersion(payload: ArtifactPayload, wantedId: string | undefined): ArtifactVersion | undefined {
  const id = wantedId ?? payload.adopted_version_id;
  return payload.versions.find(({ version_id }) => version_id === id) ?? payload.versions.at(-1);
}

export function listVersionOptions({ versions, adopted_version_id }: ArtifactPayload, t: TFunction) {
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
  if (/\.(xls[xm]?|docx?|pptx?)$/i.test(file.file_name) || type.includes('officedocument')) return false;
  return TEXT_TYPE.test(type) || /\.[ct]sv$/i.test(file.file_name) || MARKDOWN_NAME.test(file.file_name);
}

export function isMarkdownVersion(file: FileType): boolean {
  return MARKDOWN_NAME.test(file.file_name) || /^text\/(x-)?markdown$/.test(baseMimeType(file));
}

/** In lower case, without the dot, and without a line reference after it. */
export function artifactFileExtension(name: string): string {
  return /.\.([^.]+)$/.exec(getLastSegment(name.replace(LINE_REFERENCE, '')))?.[1]?.toLowerCase() ?? '';
}

function baseMimeType({ mime_type }: FileType): string {
  return mime_type.replace(/;.*/s, '').trim().toLowerCase();
}

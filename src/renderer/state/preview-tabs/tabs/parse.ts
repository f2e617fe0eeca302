/*
 * Rebuilds tabs from stored values of unknown shape, field by field. A tab needs its id, title,
 * content and a known type, or it is dropped whole; a metadata field of the wrong type is left out
 * by itself.
 */
import { PREVIEW_CONTENT_TYPES, type PreviewTabMetadata, READ_FAILURES } from '../../../../common/records/preview.ts';
import { isRecord, withoutAbsent } from '../../../../common/values.ts';
import { asBoolean, asText, oneOf } from '../../../base/values/fields.ts';
import { isFileRef } from '../../files/file-ref.ts';
import type { PreviewTab } from '../tab.ts';

/** Nothing for an entry that is no tab, or whose file reference is broken. */
export function parseTab(value: unknown): PreviewTab | undefined {
  if (!isRecord(value)) return undefined;
  const { id, title, content } = value;
  const content_type = oneOf(PREVIEW_CONTENT_TYPES, value.content_type);
  if (typeof id !== 'string' || typeof title !== 'string' || typeof content !== 'string' || !content_type) {
    return undefined;
  }
  const metadata = parseMetadata(value.metadata);
  // A tab that never had a reference passes, but one whose reference fails the check does not, as
  // it would come back cut off from its file.
  if (isRecord(value.metadata) && value.metadata.fileRef !== undefined && !metadata?.fileRef) return undefined;
  const originalContent = asText(value.originalContent) ?? content;
  // Only a stored true counts as dirty. The fixed order of the fields matters too: persisted.ts
  // compares tabs as JSON text after running them through here.
  return { id, title, content, content_type, metadata, isDirty: value.isDirty === true, originalContent };
}

export function parseMetadata(value: unknown): PreviewTabMetadata | undefined {
  if (!isRecord(value)) return undefined;
  // Only fields listed here survive a restore. The satisfies clause makes the compiler reject a
  // metadata key that is missing from the list.
  return withoutAbsent({
    title: asText(value.title),
    file_name: asText(value.file_name),
    fileRef: isFileRef(value.fileRef) ? value.fileRef : undefined,
    file_path: asText(value.file_path),
    workspace: asText(value.workspace),
    language: asText(value.language),
    targetLine: asNumber(value.targetLine),
    targetColumn: asNumber(value.targetColumn),
    targetedAtMs: asNumber(value.targetedAtMs),
    editable: asBoolean(value.editable),
    oversized: asBoolean(value.oversized),
    sizeBytes: asNumber(value.sizeBytes),
    thresholdBytes: asNumber(value.thresholdBytes),
    lastModified: asNumber(value.lastModified),
    missingFile: asBoolean(value.missingFile),
    readFailure: oneOf(READ_FAILURES, value.readFailure),
    truncated: asBoolean(value.truncated),
    agentActive: asBoolean(value.agentActive),
    favicon: asText(value.favicon),
  } satisfies Record<keyof PreviewTabMetadata, unknown>);
}

function asNumber(value: unknown): number | undefined {
  // Tests the type, not the truth of the value, so 0 is kept.
  return typeof value === 'number' ? value : undefined;
}

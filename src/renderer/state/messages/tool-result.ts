/*
 * Keeps large base64 images out of the contents of tool calls and finds the path of an image in
 * what is left. A result may come as `rawOutput` or `raw_output`, and both are treated alike.
 * Merging strips the combined content again, so an image that only a later update brings is cut as
 * well.
 */
import type { AcpToolCallContent, AcpToolCallUpdate, ToolResultRecord } from '../../../common/records/tool-call.ts';
import { firstText } from '../../base/values/fields.ts';
import { getExtensionWithDot, getLastSegment } from '../files/file-names.ts';

/**
 * Measured in characters of the encoded text, not in decoded bytes. A text of exactly this length
 * is kept.
 */
const MAX_INLINE_IMAGE_LENGTH = 64 * 1024;
const BASE64_IMAGE_STARTS = ['iVBORw0KGgo', '/9j/', 'UklGR', 'data:image/'];
const IMAGE_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
};

/** Cuts a whole image in a tool's result down to a reference, so that no row in the store holds one. */
export function stripToolCallImagePayload(content: AcpToolCallContent): AcpToolCallContent {
  // Copied before it is changed, so the content passed in stays as it was.
  const update = { ...content.update };
  if (update.rawOutput) update.rawOutput = omitBase64ImageResult(update.rawOutput);
  if (update.raw_output) update.raw_output = omitBase64ImageResult(update.raw_output);
  return { ...content, update };
}

export function mergeAcpToolCallContent(earlier: AcpToolCallContent, later: AcpToolCallContent): AcpToolCallContent {
  // `update` is merged by itself, or the later one would replace the earlier one whole.
  return stripToolCallImagePayload({ ...earlier, ...later, update: { ...earlier.update, ...later.update } });
}

export function getToolCallImagePath(update: AcpToolCallUpdate): string | undefined {
  const result = update.rawOutput ?? update.raw_output;
  const savedPath = firstText(result?.saved_path) ?? '';
  // The saved path counts only if the result was cut as an image or the extension names an image
  // type.
  const isImage = result?.result_omitted_reason === 'image_base64' || getExtensionWithDot(savedPath) in IMAGE_TYPES;
  return firstText(result?.image?.path, isImage && savedPath);
}

export function getImageFileName(path: string): string {
  return getLastSegment(path) || 'generated-image.png';
}

/**
 * What the record already says about its image or the omission is kept. Without a saved path no
 * reference is made up, and only the omission is noted.
 */
function omitBase64ImageResult(record: ToolResultRecord): ToolResultRecord {
  if (!isLargeBase64Image(record.result)) return record;
  const { result, ...rest } = record;
  const path = firstText(record.saved_path);
  const image =
    record.image ?? (path && { path, mime_type: mimeTypeForImagePath(path), source: 'codex_image_generation' });
  return {
    ...rest,
    ...(image && { image }),
    result_omitted: true,
    result_omitted_reason: record.result_omitted_reason ?? 'image_base64',
    result_bytes: record.result_bytes ?? result.length,
  };
}

function isLargeBase64Image(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.length > MAX_INLINE_IMAGE_LENGTH &&
    BASE64_IMAGE_STARTS.some((start) => value.startsWith(start))
  );
}

function mimeTypeForImagePath(path: string): string {
  return IMAGE_TYPES[getExtensionWithDot(path)] ?? 'image/png';
}

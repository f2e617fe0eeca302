/*
 * Holds the decisions about what a preview tab may do, apart from the components that draw them.
 * Most of the functions read just the content type and metadata, and several build on
 * `hasNoRenderableContent` and `getNamedFile`. The last two stand apart: one turns a running save
 * into an outcome, the other words a file size.
 */
import type { FileRef } from '../../../../common/records/file.ts';
import { isRecord } from '../../../../common/values.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import { DOCUMENT_PREVIEW_TYPES, EDITABLE_PREVIEW_TYPES } from '../../../state/preview-tabs/file-types.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';

/** What the panel offers for a tab. */

type Tab = Pick<PreviewTab, 'content_type' | 'metadata'>;

export type PreviewRefreshState = 'hidden' | 'disabled' | 'updated' | 'idle-no-signal' | 'idle';

export type SaveOutcome = { kind: 'saved' } | { kind: 'conflict' } | { kind: 'failed'; detail?: string };

export function hasToolbar({ content_type, metadata }: Tab): boolean {
  return content_type !== 'url' && content_type !== 'browser' && !metadata?.missingFile;
}

export function hasNoRenderableContent({ content_type, metadata }: Tab): boolean {
  return content_type === 'unsupported' || metadata?.oversized === true;
}

export function getPreviewRefreshState(tab: Tab, hasUpdate: boolean): PreviewRefreshState {
  // The order counts: an oversized tab stays `hidden` even with an update waiting, and a tab
  // without a reference is `disabled` whatever `hasUpdate` says.
  if (hasNoRenderableContent(tab)) return 'hidden';
  if (!tab.metadata?.fileRef) return 'disabled';
  if (hasUpdate) return 'updated';
  return tab.metadata.fileRef.kind === 'project' ? 'idle' : 'idle-no-signal';
}

export function canSave(tab: Tab): boolean {
  // A missing `editable` counts as editable; only an explicit `false` forbids saving.
  const isEditable = tab.metadata?.editable !== false && EDITABLE_PREVIEW_TYPES.includes(tab.content_type);
  return isEditable && !hasNoRenderableContent(tab);
}

export function canOpenInSystem(tab: Tab): boolean {
  const isLocated = Boolean(tab.metadata?.file_path || getNamedFile(tab));
  // Content that can be shown here, such as code, does not qualify just by having a path.
  return isLocated && (hasNoRenderableContent(tab) || DOCUMENT_PREVIEW_TYPES.includes(tab.content_type));
}

/** On the desktop, a file of text lies on the person's disk already. */
export function canDownloadPreview({ content_type, metadata }: Tab): boolean {
  return !(isDesktopApp() && metadata?.file_path && (content_type === 'code' || content_type === 'markdown'));
}

/** The tab's reference, unless its path is empty. */
export function getNamedFile({ metadata }: Tab): FileRef | undefined {
  return metadata?.fileRef && getFileRefPath(metadata.fileRef) ? metadata.fileRef : undefined;
}

export async function getSaveOutcome(saving: Promise<boolean>, explain = getErrorMessage): Promise<SaveOutcome> {
  try {
    // A save that resolves to `false` is a failure without a `detail`.
    return { kind: (await saving) ? 'saved' : 'failed' };
  } catch (error) {
    // Status 409 is a conflict whatever its message, so `explain` is not called for it.
    return isRecord(error) && error.status === 409 ? { kind: 'conflict' } : { kind: 'failed', detail: explain(error) };
  }
}

/** A size just over the limit must not read as the limit itself. */
export function formatSizeBeyondThreshold(
  size: number,
  threshold: number,
  format: (bytes: number, fractionDigits: number) => string,
): string {
  const limit = format(threshold, 2);
  // Takes the first text that differs from the limit. If `format` drops trailing zeros and the
  // limit is `10 MB`, a size of 10.004 MB reads `10 MB` with two digits and `10.004 MB` with
  // three, which is used. If all three match, the result is `> 10 MB`.
  return [2, 3, 4].map((digits) => format(size, digits)).find((text) => text !== limit) ?? `> ${limit}`;
}

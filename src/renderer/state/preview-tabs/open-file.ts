/*
 * Turns a path or a card's request into a preview tab. A link's path is tried under a few
 * spellings and given a reference, and a failed read ends in a tab that says why. A card's request
 * may show a fragment or a diff without any file, and its failure goes to the hook's `status`.
 * Both ways meet in `openFileInPreview`, which reads before it opens. Both take the scope key
 * before their first await, so the tab joins the scope in which it was asked for.
 */
import { useCallback, useState } from 'react';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { PreviewContentType, PreviewTabMetadata } from '../../../common/records/preview.ts';
import { useConversationContext } from '../conversations/conversation-context.ts';
import { dropFragment } from '../files/document-addresses.ts';
import { getLastSegment } from '../files/file-names.ts';
import { makeLocalFileRef } from '../files/file-ref.ts';
import { resolveWorkspaceFilePath } from '../files/workspace-path.ts';
import { getCurrentProjectId } from '../projects/current-project.ts';
import { resolveProjectFileRef } from '../projects/resolve-ref.ts';
import { getFileExtension, getPreviewContentType } from './file-types.ts';
import { findPreviewTab, type OpenOptions, openPreview } from './operations.ts';
import {
  classifyPreviewError,
  explainReadFailure,
  isNotText,
  type PreviewErrorKind,
  readFileForPreview,
} from './read-file.ts';
import { previewStore } from './store.ts';

/**
 * `relativePath` counts only where a workspace is known; otherwise `originalPath` is read. With
 * neither, `fallbackContent` is shown, and `diffContent` only if there is no fallback.
 */
export interface PreviewLaunchRequest {
  relativePath?: string;
  originalPath?: string;
  file_name?: string;
  title?: string;
  language?: string;
  contentType: PreviewContentType;
  editable?: boolean;
  /** A part of the file, to look at until it has been read. */
  fallbackContent?: string;
  /** Shown when there is no file to read. */
  diffContent?: string;
}

/**
 * Reading needs a reference, so the callers have to locate the file first.
 */
type FileMetadata = PreviewTabMetadata & Required<Pick<PreviewTabMetadata, 'fileRef'>>;

/** Reads the file and opens it. Rejects when it can't be read; one that is no text opens as unsupported. */
export async function openFileInPreview(
  type: PreviewContentType,
  metadata: FileMetadata,
  { scopeKey = previewStore.get().scopeKey, ...options }: OpenOptions = {},
): Promise<void> {
  // `found` is laid over the metadata and carries the sizes, the stamp and `editable`. An
  // oversized file comes back with empty content, so its tab is not editable whatever the caller
  // asked for.
  const { contentType, content, ...found } = await readFileForPreview(metadata.fileRef, type).then(
    (read) => ({ ...read, contentType: type, editable: read.oversized ? false : metadata.editable }),
    (error: unknown) =>
      isNotText(error)
        ? ({ contentType: 'unsupported', content: '', editable: false } as const)
        : Promise.reject(error),
  );
  // The user may have gone on to another file, or to another conversation.
  openPreview(content, contentType, { ...metadata, ...found }, { ...options, scopeKey });
}

/** For a file that somebody points at: a tab also says why it can't be read, and offers to try again. */
export async function openLinkedFile(metadata: FileMetadata, options: OpenOptions): Promise<void> {
  const type = getPreviewContentType(metadata.file_name ?? '');
  // The other types carry no value of their own here; only a failed, oversized or non-text read
  // sets theirs to false.
  const editable = type === 'markdown' || type === 'image' ? false : undefined;
  try {
    // The metadata may stem from a tab that failed before. Its failure marks are cleared, or a
    // second try that succeeds would still carry them.
    const fresh = { ...metadata, missingFile: undefined, readFailure: undefined, editable };
    await openFileInPreview(type, fresh, options);
  } catch (error) {
    console.warn('[preview] A linked file could not be read:', error);
    // `missingFile` is set for every failure, also for a timeout or a folder; `readFailure` tells
    // them apart.
    const failed = { editable: false, missingFile: true, readFailure: explainReadFailure(error) };
    openPreview('', type, { ...metadata, ...failed }, options);
  }
}

/** For links to files in replies and documents. */
export function useOpenFileInPreview(workspace: string | undefined) {
  return useCallback(
    async (path: string, location?: { line?: number; column?: number }): Promise<void> => {
      // Taken first: finding, locating and reading all wait, and the scope may change meanwhile.
      const { scopeKey } = previewStore.get();
      const file_path = await findNamedFile(resolveWorkspaceFilePath(path, workspace));
      const name = getLastSegment(file_path) || file_path;
      // Only a location with a line gets a time, so a later request for the same line still
      // differs from the earlier one.
      const metadata = {
        title: name,
        file_name: name,
        fileRef: await locate(file_path),
        file_path,
        workspace,
        language: getFileExtension(name),
        targetLine: location?.line,
        targetColumn: location?.column,
        targetedAtMs: location?.line ? Date.now() : undefined,
      };
      await openLinkedFile(metadata, { replace: true, scopeKey });
    },
    [workspace],
  );
}

/** For cards, which know a file by the change that was made to it. */
export function usePreviewLauncher() {
  const workspace = useConversationContext()?.workspace;
  const [status, setStatus] = useState<{ loading: boolean; errorKind?: PreviewErrorKind }>({ loading: false });
  // Does not reject: a failure ends in `errorKind`, which the next launch clears by replacing the
  // whole status.
  const launchPreview = useCallback(
    async (request: PreviewLaunchRequest): Promise<void> => {
      setStatus({ loading: true });
      try {
        await launch(request, workspace);
        setStatus({ loading: false });
      } catch (error) {
        console.error('[usePreviewLauncher] Failed to open preview:', error);
        setStatus({ loading: false, errorKind: classifyPreviewError(error) });
      }
    },
    [workspace],
  );
  return { launchPreview, ...status };
}

async function launch(request: PreviewLaunchRequest, workspace: string | undefined): Promise<void> {
  const { relativePath, originalPath, contentType, editable, language, fallbackContent, diffContent } = request;
  const options = { scopeKey: previewStore.get().scopeKey };
  // Without a workspace a relative path can't be resolved. It then serves only for the name and,
  // if there is no `originalPath`, as `file_path`.
  const path = workspace && relativePath ? resolveWorkspaceFilePath(relativePath, workspace) : originalPath;
  const fileRef = path ? await locate(path) : undefined;
  const name = request.file_name || getLastSegment(relativePath ?? '') || relativePath;
  // A request without any name gets its type for both title and file name: `code` gives "CODE".
  const title = request.title || name || contentType.toUpperCase();
  const metadata = { title, file_name: name || title, fileRef, file_path: path ?? relativePath, workspace, language };

  // Saved, the fragment would replace the whole file.
  if (fallbackContent !== undefined && !findPreviewTab(contentType, fallbackContent, metadata)) {
    // Shown at once, while the file is still to be read. A tab that exists already is left alone,
    // as it may hold the whole text.
    openPreview(fallbackContent, contentType, { ...metadata, editable: false, truncated: true }, options);
  }
  // Finds the fragment's tab by its file and replaces the text together with `truncated`. If the
  // read fails, the fragment stays and the error reaches the caller.
  if (fileRef) await openFileInPreview(contentType, { ...metadata, fileRef, editable }, options);
  else if (fallbackContent === undefined && diffContent !== undefined) {
    openPreview(diffContent, 'diff', { ...metadata, editable: false }, options);
  }
}

/**
 * Gives the first spelling that exists, or else the path as it came. `/w/a b.txt` is tried first
 * and `/w/a%20b.txt` after it; folders keep their spelling. `toWellFormed` is needed because
 * `encodeURI` throws on a lone surrogate.
 */
async function findNamedFile(path: string): Promise<string> {
  // Names of downloads often hold "%20" themselves, which was decoded like the rest of the link.
  const encoded = path.replace(/[^/\\]+$/, (name) => encodeURI(name.toWellFormed()));
  // A name such as `notes.txt` has no other spelling, so it costs no request here.
  const others = [dropFragment(path), encoded].filter((other) => other !== path);
  if (others.length === 0 || !(await isMissing(path))) return path;
  for (const other of others) if (!(await isMissing(other))) return other;
  return path;
}

/**
 * Only "not found" counts as missing. A file that is forbidden or answers too late ends the
 * search, and the read that follows reports the reason.
 */
async function isMissing(path: string): Promise<boolean> {
  try {
    await ipcBridge.fs.getContentMetadata.invoke({ file: makeLocalFileRef(path) });
    return false;
  } catch (error) {
    return classifyPreviewError(error) === 'not_found';
  }
}

function locate(path: string) {
  return resolveProjectFileRef(makeLocalFileRef(path), getCurrentProjectId());
}

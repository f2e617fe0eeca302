/*
 * Finds out where a tab's content lives and which location actions fit it. `getPreviewTabPathInfo`
 * yields an absolute location and, for a file inside the workspace or a project, a relative path.
 * The two `can` functions then judge the absolute location by its kind and by whether the app runs
 * on the desktop.
 */
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';

export type AbsoluteLocation =
  { kind: 'url' | 'filePath'; value: string } | { kind: 'projectRef'; pe_id: string; relative_path: string };

export interface PreviewTabPathInfo {
  absolute?: AbsoluteLocation;
  relative?: string;
}

export function getPreviewTabPathInfo(
  tab: Pick<PreviewTab, 'content' | 'content_type' | 'metadata'>,
): PreviewTabPathInfo {
  if (tab.content_type === 'browser') {
    return tab.content.trim() ? { absolute: { kind: 'url', value: tab.content.trim() } } : {};
  }
  const { fileRef, file_path, workspace } = tab.metadata ?? {};
  const filePath = file_path?.trim();
  if (fileRef?.kind === 'project') {
    const { pe_id, relative_path } = fileRef;
    return {
      absolute: filePath ? { kind: 'filePath', value: filePath } : { kind: 'projectRef', pe_id, relative_path },
      relative: relative_path.trim() || undefined,
    };
  }
  // A reference whose path is blank falls through to `file_path`.
  const path = (fileRef && getFileRefPath(fileRef).trim()) || filePath;
  return path ? { absolute: { kind: 'filePath', value: path }, relative: relativeTo(workspace, path) } : {};
}

/** Only the backend knows a project file's whole path, and it copies to the clipboard of its own machine. */
export function canCopyPath(absolute: AbsoluteLocation | undefined, isDesktop: boolean): boolean {
  return absolute !== undefined && (absolute.kind !== 'projectRef' || isDesktop);
}

export function canRevealInFolder(absolute: AbsoluteLocation | undefined, isDesktop: boolean): boolean {
  return absolute !== undefined && absolute.kind !== 'url' && isDesktop;
}

function relativeTo(workspace: string | undefined, path: string): string | undefined {
  // Trailing separators go first, so `/home/u/proj/` and `/home/u/proj` count alike. The root `/`
  // becomes empty and gives no relative path.
  const root = workspace?.replace(/[/\\]+$/, '');
  if (!root) return undefined;
  const start = path.slice(0, root.length);
  // A drive with a slash, or a backslash anywhere, marks a Windows path, which is compared without
  // regard to case.
  const isWindowsPath = /^[a-z]:\/|\\/i.test(path);
  const isInside = isWindowsPath ? start.toLowerCase() === root.toLowerCase() : start === root;
  // A separator must follow the root directly. `/home/u/proj2/x` leaves `2/x` after `/home/u/proj`
  // and fails; the workspace itself leaves nothing and fails too.
  return isInside ? /^[/\\]+([^/\\].*)$/s.exec(path.slice(root.length))?.[1] : undefined;
}

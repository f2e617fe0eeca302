/*
 * Finds the path and workspace of a tab's file, using the project record when the tab's own path
 * isn't absolute.
 */
import { isAbsolutePath, joinWorkspacePath, resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { useCurrentProjectId } from '../../../state/projects/current-project.ts';
import { useProjectRecord } from '../../../state/projects/project-record.ts';

/** A tab from the explorer knows its file only as one of the project. Nothing while that is being looked up. */
export function useFileLocation({ metadata: { file_path = '', workspace, fileRef } = {} }: PreviewTab) {
  const projectId = useCurrentProjectId();
  const path = resolveWorkspaceFilePath(file_path, workspace);
  // An absolute path needs no project, so no id is passed to the lookup below.
  const inProject = !isAbsolutePath(path) && fileRef?.kind === 'project' ? fileRef : undefined;
  const { project, isLoading } = useProjectRecord(inProject && projectId);
  if (isLoading) return undefined;
  const root = project?.explorer.entries.find(({ pe_id }) => pe_id === inProject?.pe_id)?.display_path;
  // The entry's folder becomes the workspace: root `/work/app` with `src/a.md` gives
  // `/work/app/src/a.md`. Without a matching entry, a relative path is returned as undefined.
  if (inProject && root) return { file_path: joinWorkspacePath(root, inProject.relative_path), workspace: root };
  return { file_path: isAbsolutePath(path) ? path : undefined, workspace };
}

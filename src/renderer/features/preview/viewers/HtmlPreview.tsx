import { useTranslation } from 'react-i18next';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { LoadingState } from '../../../base/widgets/states.tsx';
import { isAbsolutePath, joinWorkspacePath, resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';
import { addDomSnippet } from '../../../state/preview-tabs/operations.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { useCurrentProjectId } from '../../../state/projects/current-project.ts';
import { useProjectRecord } from '../../../state/projects/project-record.ts';
import { HTMLRenderer } from '../../html-preview/HTMLRenderer.tsx';
import { SplitView } from './SplitView.tsx';

const HTMLEditor = lazyView(() => import('../../code-editor/CodeEditor.tsx'), 'CodeEditor');

export function HtmlPreview({ tab, viewMode, isSplit, inspectMode, onChange }: ViewerProps) {
  const { t } = useTranslation();
  const file = useFileLocation(tab);
  return (
    <SplitView
      viewMode={viewMode}
      isSplit={isSplit}
      renderEditor={(sync) => (
        <LazyBoundary>
          <HTMLEditor
            language="html"
            value={tab.content}
            readOnly={tab.metadata?.editable === false}
            onChange={onChange}
            {...sync}
          />
        </LazyBoundary>
      )}
      renderPreview={(sync) =>
        file ? (
          <HTMLRenderer
            content={tab.content}
            isDirty={tab.isDirty}
            inspectMode={inspectMode}
            copySuccessMessage={t('preview.html.copySuccess')}
            onElementSelected={({ tag, html }) => addDomSnippet(tag, html)}
            {...file}
            {...sync}
          />
        ) : (
          <LoadingState />
        )
      }
    />
  );
}

/** A tab from the explorer knows its file only as one of the project. Nothing while that is being looked up. */
function useFileLocation({ metadata: { file_path = '', workspace, fileRef } = {} }: PreviewTab) {
  const projectId = useCurrentProjectId();
  const path = resolveWorkspaceFilePath(file_path, workspace);
  const inProject = !isAbsolutePath(path) && fileRef?.kind === 'project' ? fileRef : undefined;
  const { project, isLoading } = useProjectRecord(inProject && projectId);
  if (isLoading) return undefined;
  const root = project?.explorer.entries.find(({ pe_id }) => pe_id === inProject?.pe_id)?.display_path;
  if (inProject && root) return { file_path: joinWorkspacePath(root, inProject.relative_path), workspace: root };
  return { file_path: isAbsolutePath(path) ? path : undefined, workspace };
}

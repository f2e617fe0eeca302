/*
 * Shows a tab's text in the code editor. The history key joins id and title, so a changed title
 * gives another key. The editor is read-only only when `editable` is explicitly `false`.
 */
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { CodeEditor } from '../../code-editor/CodeEditor.tsx';

export function CodeTab({ tab: { id, title, content, metadata = {} }, onChange }: ViewerProps) {
  return (
    <CodeEditor
      value={content}
      historyKey={`${id}:${title}`}
      onChange={onChange}
      language={metadata.language}
      fileName={metadata.file_name}
      readOnly={metadata.editable === false}
      targetLine={metadata.targetLine}
      targetColumn={metadata.targetColumn}
      targetedAtMs={metadata.targetedAtMs}
    />
  );
}

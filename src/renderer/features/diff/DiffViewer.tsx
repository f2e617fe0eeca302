/*
 * Shows a diff either file by file or as source in a read-only editor, with a toolbar to switch,
 * download and change the layout. The mode may be held by the caller or here, while the
 * side-by-side choice is always held here and goes down to each file's view. Text selected in the
 * content is served by a separate toolbar.
 */
import { Columns2, Download } from 'lucide-react';
import { useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { downloadTextFile } from '../../base/platform/download.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { ToolbarButton, ViewModeSwitch } from '../../base/widgets/toolbar.tsx';
import type { ViewMode } from '../../state/preview-tabs/viewer.ts';
import { SelectionToolbar } from '../text-selection/SelectionToolbar.tsx';
import { FileDiffView } from './viewer/FileDiffView.tsx';
import { splitIntoFiles } from './viewer/file-diffs.ts';
import styles from './viewer/viewer.module.css';

/**
 * Imported dynamically, so the editor's code isn't part of this module's own load; it is drawn
 * inside a `LazyBoundary` for that reason.
 */
const CodeEditor = lazyView(() => import('../code-editor/CodeEditor.tsx'), 'CodeEditor');

interface DiffViewerProps {
  /** A unified diff of any number of files. */
  content: string;
  /**
   * Without the toolbar the first file's header still offers the side-by-side button.
   */
  hideToolbar?: boolean;
  /**
   * When given, this wins over the mode held here, so the caller has to change it in
   * `onViewModeChange`.
   */
  viewMode?: ViewMode;
  onViewModeChange?(mode: ViewMode): void;
}

export function DiffViewer({ content, hideToolbar, viewMode, onViewModeChange }: DiffViewerProps) {
  const { t } = useTranslation();
  const [ownMode, setOwnMode] = useState<ViewMode>('preview');
  const [isSideBySide, setSideBySide] = useState(false);
  // Wraps the content without the toolbar, and tells `SelectionToolbar` which element it belongs
  // to.
  const container = useRef<HTMLDivElement>(null);
  // Depends on the content alone, so switching mode or layout doesn't split the diff again.
  const files = useMemo(() => splitIntoFiles(content), [content]);
  const mode = viewMode ?? ownMode;

  // One element used in two places, the toolbar and the header of the first file; both set the
  // same state.
  const sideBySideToggle = (
    <ToolbarButton icon={Columns2} aria-pressed={isSideBySide} onClick={() => setSideBySide(!isSideBySide)}>
      side-by-side
    </ToolbarButton>
  );
  return (
    <div className={styles.viewer} data-testid="diff-viewer">
      {!hideToolbar && (
        <div className={styles.toolbar}>
          <ViewModeSwitch mode={mode} onChange={onViewModeChange ?? setOwnMode} />
          {mode === 'preview' && sideBySideToggle}
          <ToolbarButton
            icon={Download}
            title={t('preview.downloadDiff')}
            onClick={() => downloadTextFile(content, `diff-${Date.now()}.diff`)}
          >
            {t('common.download')}
          </ToolbarButton>
        </div>
      )}
      <div ref={container} className={styles.content} dir="ltr">
        {mode === 'source' ? (
          <LazyBoundary>
            <CodeEditor value={content} language="diff" readOnly />
          </LazyBoundary>
        ) : (
          [...files.entries()].map(([place, file]) => (
            <FileDiffView
              key={place}
              file={file}
              isSideBySide={isSideBySide}
              headerExtra={place === 0 && sideBySideToggle}
            />
          ))
        )}
      </div>
      <SelectionToolbar container={container} />
    </div>
  );
}

/*
 * Shows a markdown tab as source, as a rendering, or as both. `SplitView` decides which sides
 * appear and hands each its half of the scroll link: the editor takes it as props, while the
 * rendering puts the ref on its own scrolling box and reports each scroll itself. Both sides read
 * their text from the tab, and edits leave through `onChange`.
 */
import { useDeferredValue, useRef } from 'react';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { type ScrollSyncProps, useFollowScrollPercent } from '../../../base/split/scroll-sync.ts';
import { useFindNeighbour } from '../../../state/preview-tabs/neighbours.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import { MarkdownDocument } from '../../markdown/MarkdownDocument.tsx';
import { SelectionToolbar } from '../../text-selection/SelectionToolbar.tsx';
import { SplitView } from './SplitView.tsx';
import { useFileLocation } from './use-file-location.ts';
import styles from './viewers.module.css';

const MarkdownEditor = lazyView(() => import('../../code-editor/CodeEditor.tsx'), 'CodeEditor');

/**
 * The editor is locked only by an explicit `editable: false`, so a tab without metadata can be
 * typed in. Its history key joins id and title, so a tab that keeps its id under a new title gets
 * another key.
 */
export function MarkdownPreview({ tab, viewMode, isSplit, onChange }: ViewerProps) {
  return (
    <SplitView
      viewMode={viewMode}
      isSplit={isSplit}
      renderEditor={(sync) => (
        <LazyBoundary>
          <MarkdownEditor
            language="markdown"
            value={tab.content}
            historyKey={`${tab.id}:${tab.title}`}
            readOnly={tab.metadata?.editable === false}
            onChange={onChange}
            {...sync}
          />
        </LazyBoundary>
      )}
      renderPreview={(sync) => <RenderedDocument tab={tab} {...sync} />}
    />
  );
}

function RenderedDocument({ tab, containerRef, onScroll }: ScrollSyncProps & { tab: PreviewTab }) {
  const ownBox = useRef<HTMLDivElement>(null);
  // The scroll hook, the box and the selection toolbar must share one ref, so an own one steps in
  // when no `containerRef` is given.
  const box = containerRef ?? ownBox;
  useFollowScrollPercent(box);
  // Typing in the editor beside it comes first.
  const content = useDeferredValue(tab.content);
  const { file_path, workspace, fileRef } = tab.metadata ?? {};
  const location = useFileLocation(tab);
  // The location is undefined while it is being looked up, hence the optional access.
  const findNeighbour = useFindNeighbour(location?.file_path, location?.workspace);
  return (
    <>
      <div
        ref={box}
        className={styles.document}
        onScroll={({ currentTarget: to }) => onScroll?.(to.scrollTop, to.scrollHeight, to.clientHeight)}
      >
        <MarkdownDocument
          findNeighbour={findNeighbour}
          content={content}
          file_path={file_path}
          workspace={workspace}
          fileRef={fileRef}
        />
      </div>
      <SelectionToolbar container={box} />
    </>
  );
}

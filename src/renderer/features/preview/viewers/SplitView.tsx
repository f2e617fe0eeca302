/*
 * Lays out a document's two sides from `viewMode`, `isSplit` and the width of the device. The
 * callers supply the sides as render functions, and each is called only when its column is shown,
 * with its own half of one shared scroll link.
 */
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { type ScrollSyncProps, useEditorPreviewScrollSync } from '../../../base/split/scroll-sync.ts';
import { useResizableSplit } from '../../../base/split/use-resizable-split.tsx';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import type { ViewerProps } from '../../../state/preview-tabs/viewer.ts';
import styles from './viewers.module.css';

/**
 * Widths are percentages of the editor's column, used as its fixed flex basis when both sides
 * show.
 */
const SPLIT = { defaultWidth: 50, minWidth: 20, maxWidth: 80, storageKey: 'preview-panel-split-ratio' };

interface SplitViewProps extends Pick<ViewerProps, 'viewMode' | 'isSplit'> {
  renderEditor(sync: ScrollSyncProps): ReactNode;
  renderPreview(sync: ScrollSyncProps): ReactNode;
}

/** A document's source, its rendering, or both side by side and scrolling together. A phone has no room for both. */
export function SplitView({ viewMode, isSplit, renderEditor, renderPreview }: SplitViewProps) {
  const { t } = useTranslation();
  const { splitRatio, createDragHandle } = useResizableSplit(SPLIT);
  const sync = useEditorPreviewScrollSync();
  // A split tab on a phone makes both flags false, even with `viewMode` at `source`, and so shows
  // the rendering alone. At least one column is therefore always drawn.
  const showsBoth = !useIsMobile() && isSplit;
  const showsSourceAlone = viewMode === 'source' && !isSplit;

  return (
    <div className={styles.split}>
      {(showsBoth || showsSourceAlone) && (
        <div className={styles.column} style={showsBoth ? { flex: `0 0 ${splitRatio}%` } : undefined}>
          {showsBoth && <h3 className={styles.columnTitle}>{t('preview.editor')}</h3>}
          {renderEditor(sync.editor)}
          {showsBoth &&
            createDragHandle({ label: t('preview.editor'), linePlacement: 'start', className: styles.handle })}
        </div>
      )}
      {!showsSourceAlone && (
        <div className={styles.column}>
          {showsBoth && <h3 className={styles.columnTitle}>{t('preview.preview')}</h3>}
          {renderPreview(sync.preview)}
        </div>
      )}
    </div>
  );
}

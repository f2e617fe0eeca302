import { useTranslation } from 'react-i18next';
import { useContainerWidth } from '../../base/viewport/viewport.ts';
import { useIsPreviewMaximized } from '../../state/preview-tabs/store.ts';
import styles from './PreviewHost.module.css';
import { PreviewPanel } from './PreviewPanel.tsx';
import { usePreviewRegionWidth } from './panel/preview-region.ts';

/** The panel beside the whole page, where it outlives a change between the conversations of a project. */
export function PreviewRegion() {
  const { t } = useTranslation();
  const { containerRef, containerWidth } = useContainerWidth();
  const { widthPx, createDragHandle } = usePreviewRegionWidth(containerWidth, 0, true);
  const isMaximized = useIsPreviewMaximized();
  return (
    <>
      <div
        className={styles.host}
        // In half of a laptop's screen, the chat keeps its smallest width beside it, or the composer would be cut off.
        style={isMaximized ? undefined : { flex: `0 0 ${widthPx}px`, maxInlineSize: 'calc(100% - 240px)' }}
        data-testid="preview-region"
      >
        {!isMaximized &&
          createDragHandle({
            label: t('preview.preview'),
            reverse: true,
            linePlacement: 'end',
            className: styles.handle,
            lineClassName: styles.line,
          })}
        <PreviewPanel />
      </div>
      <div ref={containerRef} className={styles.ruler} />
    </>
  );
}

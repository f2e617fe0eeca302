import { clsx } from 'clsx';
import { type ReactNode, useDeferredValue } from 'react';
import { useTranslation } from 'react-i18next';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useResizableSplit } from '../../base/split/use-resizable-split.tsx';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { closePreview, useIsPreviewMaximized, useIsPreviewOpen } from '../../state/preview-tabs/store.ts';
import styles from './PreviewHost.module.css';

const PreviewPanel = lazyView(() => import('./PreviewPanel.tsx'), 'PreviewPanel');

const SPLIT = { defaultWidth: 60, minWidth: 25, maxWidth: 80, storageKey: 'chat-preview-split-ratio' };

interface PreviewSplitProps {
  /** The page belongs to a project, so that on a desktop the frame shows the panel. */
  previewHosted?: boolean;
  children: ReactNode;
}

/** A chat, and beside it the panel while that is open. On a phone the panel takes the chat's place. */
export function PreviewSplit({ previewHosted, children }: PreviewSplitProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  // Deferred, the chat stays as it is until the panel's code has come.
  const isWanted = useIsPreviewOpen() && (isMobile || !previewHosted);
  const isShown = useDeferredValue(isWanted) && isWanted;
  const isAlone = (useIsPreviewMaximized() || isMobile) && isShown;
  const isBeside = isShown && !isAlone;
  const { splitRatio, createDragHandle } = useResizableSplit(SPLIT);
  return (
    <div className={styles.row}>
      <div className={styles.chat} hidden={isAlone} style={isBeside ? { flex: `0 1 ${splitRatio}%` } : undefined}>
        {children}
        {isBeside && createDragHandle({ label: t('preview.preview'), lineClassName: styles.line })}
      </div>
      <LazyBoundary onClose={closePreview}>
        {isShown && (
          <div className={clsx(styles.host, isMobile ? styles.card : styles.column)} data-testid="preview-column">
            <PreviewPanel />
          </div>
        )}
      </LazyBoundary>
    </div>
  );
}

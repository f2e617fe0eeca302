import { clsx } from 'clsx';
import { ChevronRight, CircleAlert } from 'lucide-react';
import { type ReactNode, useDeferredValue, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { useResizableSplit } from '../../base/split/use-resizable-split.tsx';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { conversationMarks } from '../../state/conversations/conversation-marks.ts';
import {
  closePreview,
  showUnsavedText,
  useIsPreviewMaximized,
  useIsPreviewOpen,
} from '../../state/preview-tabs/store.ts';
import styles from './PreviewHost.module.css';

const PreviewPanel = lazyView(() => import('./PreviewPanel.tsx'), 'PreviewPanel');

const SPLIT = { defaultWidth: 60, minWidth: 25, maxWidth: 80, storageKey: 'chat-preview-split-ratio' };

interface PreviewSplitProps {
  /** Whose chat the children show. */
  conversationId?: string;
  /** The page belongs to a project, so that on a desktop the frame shows the panel. */
  previewHosted?: boolean;
  children: ReactNode;
}

/** A chat, and beside it the panel while that is open. On a phone the panel takes the chat's place. */
export function PreviewSplit({ conversationId, previewHosted, children }: PreviewSplitProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  // Deferred, the chat stays as it is until the panel's code has come.
  const isWanted = useIsPreviewOpen() && (isMobile || !previewHosted);
  const isShown = useDeferredValue(isWanted) && isWanted;
  const isAlone = (useIsPreviewMaximized() || isMobile) && isShown;
  const isBeside = isShown && !isAlone;
  const { splitRatio, createDragHandle } = useResizableSplit(SPLIT);
  const isAwaited = useStore(
    conversationMarks,
    ({ waitingConfirmationConversationIds: ids }) => conversationId !== undefined && ids.has(conversationId),
  );
  // Whoever left a text for the agent's question goes on with it.
  useEffect(() => {
    if (!isAwaited) showUnsavedText();
  }, [isAwaited]);
  return (
    <div className={styles.row}>
      <div className={styles.chat} hidden={isAlone} style={isBeside ? { flex: `0 1 ${splitRatio}%` } : undefined}>
        {children}
        {isBeside && createDragHandle({ label: t('preview.preview'), lineClassName: styles.line })}
      </div>
      <LazyBoundary onClose={closePreview}>
        {isShown && (
          <div className={clsx(styles.host, isMobile ? styles.card : styles.column)} data-testid="preview-column">
            {isMobile && isAwaited && (
              <button type="button" className={styles.request} onClick={closePreview}>
                <CircleAlert size={16} aria-hidden />
                <span>{t('conversation.taskSurface.activity.waitingInput')}</span>
                <ChevronRight size={16} className={styles.arrow} aria-hidden />
              </button>
            )}
            <PreviewPanel />
          </div>
        )}
      </LazyBoundary>
    </div>
  );
}

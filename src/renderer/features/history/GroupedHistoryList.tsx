/*
 * Turns the stored conversations into the rows of the sider and holds what those rows can do. The
 * list is grouped, folded and then flattened into rows, with the guest rows of the parent among
 * them. Rows reach the actions through `HistoryContext`, and the rename and archive dialogs open
 * when a row puts its conversation or project into state. In batch mode a click selects instead of
 * navigating.
 */
import { MessagesSquare } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { isLegacyConversationType } from '../../../common/conversation-kind.ts';
import type { Conversation } from '../../../common/records/conversation.ts';
import { blurActiveElement, suppressAutoFocus } from '../../base/keyboard/focus.ts';
import { conversationPath, getRouteConversationId, HOME_PATH } from '../../base/navigation/navigation.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { useStore } from '../../base/react/store.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { EmptyState, FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { conversationList, refreshConversationList } from '../../state/conversations/conversation-list.ts';
import { useCronJobsMap } from '../../state/schedules/jobs-map.ts';
import { requestSendBoxPrefill } from '../composer/prefill.ts';
import { BatchBar } from './actions/BatchBar.tsx';
import { useBatchSelection } from './actions/batch-selection.ts';
import { groupConversationHistory, type WorkspaceGroup } from './grouping.ts';
import { HistoryContext, type HistoryControls } from './list/context.ts';
import { useFolding } from './list/folding.ts';
import { useFollowOpenConversation } from './list/open-conversation.ts';
import { buildHistoryRows, type GuestRow } from './list/rows.ts';
import styles from './list/VirtualRows.module.css';

/**
 * Loaded on first use, so an empty history needs neither the list nor the dialogs.
 */
const FilledList = lazyView(() => import('./list/FilledList.tsx'), 'FilledList');
const RenameDialog = lazyView(() => import('./actions/RenameDialog.tsx'), 'RenameDialog');
const ArchiveProjectDialog = lazyView(() => import('./actions/ArchiveProjectDialog.tsx'), 'ArchiveProjectDialog');

interface GroupedHistoryListProps {
  batchMode: boolean;
  onBatchModeChange(batchMode: boolean): void;
  /** After every navigation that starts here. */
  onSessionClick(): void;
  /**
   * Rows that belong to the parent. They are drawn even when there is no conversation.
   */
  afterPinnedContent: readonly GuestRow[];
}

/** The conversations in the sider: the pinned ones, those of each project, and the rest. */
export function GroupedHistoryList({
  batchMode,
  onBatchModeChange,
  onSessionClick,
  afterPinnedContent,
}: GroupedHistoryListProps) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const openId = getRouteConversationId(useLocation().pathname);
  // Dragging is off on mobile, and also in batch mode.
  const isMobile = useIsMobile();
  const { conversations, isLoaded, failure } = useStore(conversationList);
  // Memoized because the rows below depend on its identity: a new `history` on each drawing would
  // rebuild them all.
  const history = useMemo(() => groupConversationHistory(conversations, t), [conversations, t]);
  const folding = useFolding(history.timelineSections);
  const rows = useMemo(
    () => buildHistoryRows(history, folding, afterPinnedContent),
    [history, folding, afterPinnedContent],
  );
  // The guest rows are among `rows`, so equal lengths mean that the history added nothing: 2 rows
  // with 2 guests is empty, 5 rows with 2 guests is not.
  const isEmpty = rows.length === afterPinnedContent.length;
  // Undefined outside batch mode, which is how the code below tells the two modes apart.
  const selection = useBatchSelection(batchMode, conversations);
  // Undefined means that no dialog is open. The conversation's id is also the dialog's key, so
  // another conversation starts with its own name in the field.
  const [renaming, startRename] = useState<Conversation>();
  const [archiving, askToArchive] = useState<WorkspaceGroup>();
  useFollowOpenConversation(openId, history);
  // The effect below runs again when the open conversation changes. Without one, the empty id is
  // handed on, so that no conversation counts as the active one.
  const cronJobs = useCronJobsMap();
  // Read, whichever way the person came to it.
  useEffect(() => (openId ? cronJobs.markAsRead(openId) : cronJobs.setActiveConversation(openId)), [cronJobs, openId]);

  const controls: HistoryControls = {
    openId,
    selectedIds: selection?.selectedIds,
    startRename,
    askToArchive,
    cronJobs,
    choose({ id }) {
      // Ends here in batch mode: the person stays on the page, and `onSessionClick` is not called.
      if (selection) return selection.toggle(id);
      suppressAutoFocus();
      // Whoever came by keyboard keeps their place in the list.
      if (!document.activeElement?.matches(':focus-visible')) blurActiveElement();
      void navigate(conversationPath(id));
      onSessionClick();
    },
    // Both ways put the same prompt into a send box without sending it. They differ in where that
    // box is.
    handleCreateCronTask({ id, type }) {
      const prefillPrompt = t('cron.status.defaultPrompt');
      // A legacy conversation does not get the prompt itself. It goes to the home page with the
      // navigation state, which also asks to keep a draft that is already there.
      if (isLegacyConversationType(type)) {
        void navigate(HOME_PATH, { state: { prefillPrompt, preservePrefillDraft: true } });
      } else {
        requestSendBoxPrefill(id, prefillPrompt);
        // If the conversation is already open, the prefill request is enough.
        if (id !== openId) void navigate(conversationPath(id));
      }
      onSessionClick();
    },
    // The home page receives the project's folder as navigation state.
    startChatIn({ workspace }) {
      void navigate(HOME_PATH, { state: { workspace } });
      onSessionClick();
    },
  };

  const skeleton = <Skeleton rows={6} className={styles.skeleton} />;
  // Stands after all hooks, since React needs them in the same order on each drawing. A failure is
  // shown only before the first load; a later one leaves the loaded list in place.
  if (!isLoaded) return failure ? <FailedState error={failure} onRetry={refreshConversationList} /> : skeleton;
  return (
    <HistoryContext value={controls}>
      {isEmpty ? (
        <div className={styles.bare}>
          {afterPinnedContent.map(({ key, draw }) => (
            <div key={key} className={styles.item}>
              {draw(0)}
            </div>
          ))}
          <EmptyState icon={MessagesSquare} text={t('conversation.history.noHistory')} />
        </div>
      ) : (
        <LazyBoundary fallback={skeleton}>
          <FilledList rows={rows} pinned={history.pinnedConversations} isDragEnabled={!batchMode && !isMobile}>
            {selection && <BatchBar selection={selection} onDone={() => onBatchModeChange(false)} />}
          </FilledList>
        </LazyBoundary>
      )}
      <LazyBoundary
        onClose={() => {
          // The boundary serves both dialogs and does not say which one was closed, so both are
          // cleared.
          startRename(undefined);
          askToArchive(undefined);
        }}
      >
        {renaming && <RenameDialog key={renaming.id} conversation={renaming} onClosed={() => startRename(undefined)} />}
        {archiving && <ArchiveProjectDialog group={archiving} onClosed={() => askToArchive(undefined)} />}
      </LazyBoundary>
    </HistoryContext>
  );
}

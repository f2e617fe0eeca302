/*
 * Runs the closing, refreshing and saving of preview tabs, and puts a question before unsaved text
 * is lost. `close` and `refresh` act at once on clean tabs; for dirty ones they set state that the
 * caller shows as a question, and the answer comes back through `closeWithoutSave`,
 * `saveAndClose`, `refreshWithoutSave` or a cancel. Closing ends in `end`, which lets a web page
 * answer first, unless `close` was given `ifAllClean`. Tabs are read from `previewStore` at the
 * time of need, since they can change while a save or a page is awaited.
 */
import { useRef, useState } from 'react';
import { ABSENT_FILE_STAMP } from '../../../../common/records/preview.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { getWorkspacePathErrorCode } from '../../../state/failures/read.ts';
import { formatConversationCreateError } from '../../../state/failures/word.ts';
import { reloadTabContent, saveContent } from '../../../state/preview-tabs/disk.ts';
import { BINARY_PREVIEW_TYPES } from '../../../state/preview-tabs/file-types.ts';
import { clearTabUpdate, closeTab, switchTab } from '../../../state/preview-tabs/operations.ts';
import { previewStore } from '../../../state/preview-tabs/store.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { leavePage, triggerPreviewReload } from '../../../state/preview-tabs/viewer.ts';
import { getSaveOutcome } from './tab-rules.ts';

const CONFLICT_SECONDS = 8;
const CONFLICT_TOAST = 'preview-conflict';
const FAILURE_TOAST = 'preview-save-failed';

export type GuardedActions = ReturnType<typeof useGuardedActions>;

/**
 * What could lose unsaved text, with the questions that come first. `beforePageEnds` is called when a web page in front
 * has agreed to go.
 */
export function useGuardedActions(beforePageEnds: () => void) {
  const [closing, setClosing] = useState<{ tabIds: string[]; dirtyCount: number }>();
  const [refreshing, setRefreshing] = useState<PreviewTab>();
  /** The tabs of web pages that have been told to go, and have neither gone nor asked yet. */
  const leaving = useRef(new Set<string>());

  // With no dirty tab, `ifAllClean` replaces the closing here, so the caller has to close the tabs
  // itself.
  function close(tabs: readonly PreviewTab[], ifAllClean?: () => void): void {
    const tabIds = tabs.map((tab) => tab.id);
    const dirty = tabs.filter((tab) => tab.isDirty);
    const [first] = dirty;
    if (first) {
      const { activeTabId } = previewStore.get();
      // The question speaks of what is in front.
      if (!dirty.some(({ id }) => id === activeTabId)) switchTab(first.id);
      // The clean tabs wait for the answer too: three tabs with one dirty give three ids and a
      // count of 1.
      setClosing({ tabIds, dirtyCount: dirty.length });
    } else if (ifAllClean) ifAllClean();
    else tabIds.forEach(end);
  }

  function end(tabId: string): void {
    const isOpen = () => previewStore.get().tabs.some(({ id }) => id === tabId);
    // Marked before the page is asked, so that `findTabToClose` passes over this tab while the
    // answer is pending.
    leaving.current.add(tabId);
    const answer = leavePage(tabId, () => {
      leaving.current.delete(tabId);
      if (isOpen()) switchTab(tabId);
    });
    // Without an answer to wait for, the tab closes at once. The `then` below still runs, but with
    // a falsy `isLeft` it just removes the mark.
    if (!answer) closeTab(tabId);
    void Promise.resolve(answer).then((isLeft) => {
      leaving.current.delete(tabId);
      // The page may have stayed, or the tab may have been closed by other means while the answer
      // was pending.
      if (!isLeft || !isOpen()) return;
      // Called before `closeTab`, while the tab is still the active one.
      if (previewStore.get().activeTabId === tabId) beforePageEnds();
      closeTab(tabId);
    });
  }

  function closeWithoutSave(): void {
    closing?.tabIds.forEach(end);
    setClosing(undefined);
  }

  async function saveAndClose(): Promise<void> {
    // Saves run one after another and stop at the first failure. With A, B and C dirty and B
    // failing, A is saved, B comes to the front, C is not tried and the question stays open. Dirty
    // tabs outside the question are skipped.
    for (const { id, isDirty } of previewStore.get().tabs) {
      if (!isDirty || !closing?.tabIds.includes(id) || (await saveAndTell(id))) continue;
      // The person should see which one of many tabs is meant.
      switchTab(id);
      return;
    }
    // Reached once no save has failed. It closes all the tabs of the question, including those
    // that were clean from the start.
    closeWithoutSave();
  }

  function refreshWithoutSave(): void {
    if (refreshing) void reload(refreshing);
    setRefreshing(undefined);
  }

  return {
    closing,
    isRefreshAsked: refreshing !== undefined,
    save: () => void saveAndTell(),
    refresh: (tab: PreviewTab) => (tab.isDirty ? setRefreshing(tab) : void reload(tab)),
    close,
    /** What the next press of the key closes: the second of two quick ones is for another tab. */
    findTabToClose(): PreviewTab | undefined {
      const { tabs, activeTabId } = previewStore.get();
      // If A of A, B and C is active and on its way out, the next press gets C, the last one
      // staying. With no tab left the result is undefined.
      const staying = tabs.filter(({ id }) => !leaving.current.has(id));
      return staying.find(({ id }) => id === activeTabId) ?? staying.at(-1);
    },
    closeWithoutSave,
    saveAndClose,
    refreshWithoutSave,
    cancelClose: () => setClosing(undefined),
    cancelRefresh: () => setRefreshing(undefined),
  };
}

async function saveAndTell(tabId?: string): Promise<boolean> {
  const outcome = await getSaveOutcome(saveContent(tabId), explainFailedSave);
  if (outcome.kind === 'conflict') {
    // A conflict has two causes with different advice: the file was changed, or it no longer
    // exists.
    const text = isFileGone(tabId)
      ? `${i18n.t('common.saveFailed')}: ${i18n.t('conversation.workspace.preview.errors.notFound')}`
      : i18n.t('preview.saveConflict');
    toast.error(text, { key: CONFLICT_TOAST, duration: CONFLICT_SECONDS });
  } else if (outcome.kind === 'saved') {
    // The fixed keys let a successful save take down both kinds of message.
    for (const key of [CONFLICT_TOAST, FAILURE_TOAST]) toast.close(key);
  } else {
    // Dropping an absent detail avoids a message that ends in a bare colon.
    toast.error([i18n.t('common.saveFailed'), outcome.detail].filter(Boolean).join(': '), { key: FAILURE_TOAST });
  }
  return outcome.kind === 'saved';
}

function explainFailedSave(error: unknown): string {
  return getWorkspacePathErrorCode(error) ? formatConversationCreateError(error, i18n.t) : getErrorMessage(error);
}

/** There are no other changes to reload then, and the next save puts the file back. */
function isFileGone(tabId = previewStore.get().activeTabId): boolean {
  const tab = previewStore.get().tabs.find(({ id }) => id === tabId);
  return tab?.metadata?.lastModified === ABSENT_FILE_STAMP;
}

async function reload({ id, content_type }: PreviewTab): Promise<void> {
  const isReadByView = BINARY_PREVIEW_TYPES.includes(content_type);
  // For binary types it is enough to tell the view to read again. If no view takes the request,
  // the content is reloaded as for other types, and the view is told only after that has worked.
  if (isReadByView && triggerPreviewReload(id, true)) clearTabUpdate(id);
  else if (await reloadTabContent(id)) triggerPreviewReload(id, true);
  else toast.error(i18n.t('preview.refresh.failed'));
}

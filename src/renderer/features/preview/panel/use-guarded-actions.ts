import { useState } from 'react';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { reloadTabContent, saveContent } from '../../../state/preview-tabs/disk.ts';
import { clearTabUpdate, closeTab } from '../../../state/preview-tabs/operations.ts';
import { previewStore } from '../../../state/preview-tabs/store.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { triggerPreviewReload } from '../../../state/preview-tabs/viewer.ts';
import { getSaveOutcome } from './tab-rules.ts';

const CONFLICT_SECONDS = 8;

export type GuardedActions = ReturnType<typeof useGuardedActions>;

/** What could lose unsaved text, with the questions that come first. */
export function useGuardedActions() {
  const [closing, setClosing] = useState<{ tabIds: string[]; dirtyCount: number }>();
  const [refreshing, setRefreshing] = useState<PreviewTab>();

  function close(tabs: readonly PreviewTab[], ifAllClean?: () => void): void {
    const tabIds = tabs.map((tab) => tab.id);
    const dirtyCount = tabs.filter((tab) => tab.isDirty).length;
    if (dirtyCount > 0) setClosing({ tabIds, dirtyCount });
    else if (ifAllClean) ifAllClean();
    else tabIds.forEach(closeTab);
  }

  function closeWithoutSave(): void {
    closing?.tabIds.forEach(closeTab);
    setClosing(undefined);
  }

  async function saveAndClose(): Promise<void> {
    for (const { id, isDirty } of previewStore.get().tabs) {
      if (isDirty && closing?.tabIds.includes(id) && !(await saveAndTell(id))) return;
    }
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
    closeWithoutSave,
    saveAndClose,
    refreshWithoutSave,
    cancelClose: () => setClosing(undefined),
    cancelRefresh: () => setRefreshing(undefined),
  };
}

async function saveAndTell(tabId?: string): Promise<boolean> {
  const outcome = await getSaveOutcome(saveContent(tabId));
  if (outcome.kind === 'conflict') {
    toast.error(i18n.t('preview.saveConflict'), { key: 'preview-conflict', duration: CONFLICT_SECONDS });
  } else if (outcome.kind === 'failed') {
    toast.error([i18n.t('common.saveFailed'), outcome.detail].filter(Boolean).join(': '));
  }
  return outcome.kind === 'saved';
}

async function reload({ id }: PreviewTab): Promise<void> {
  if (triggerPreviewReload(id)) clearTabUpdate(id);
  else if (!(await reloadTabContent(id))) toast.error(i18n.t('preview.refresh.failed'));
}

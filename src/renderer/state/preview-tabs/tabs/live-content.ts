/*
 * Holds back the live contents of a file until its writes pause, then passes the last one to the
 * tabs with that path and has pages that use the file look for new versions. Deletions act at
 * once.
 */
import { ABSENT_FILE_STAMP, type LiveFileContent } from '../../../../common/records/preview.ts';
import { showLiveContent, showNewPageFiles } from '../disk.ts';
import { closeTab } from '../operations.ts';
import { pageFiles } from '../page-files.ts';
import { previewStore } from '../store.ts';
import type { PreviewTab } from '../tab.ts';
import { isTypedInto } from '../typing.ts';
import { markTabUpdated, setStamp } from './change.ts';

const QUIET_MS = 500;

/** Puts what an agent writes into the tabs of that file, once it has paused. */
export function createLiveContent() {
  const timers = new Map<string, ReturnType<typeof setTimeout>>();

  function receive(update: LiveFileContent): void {
    const path = update.file_path;
    // Updates at 0 and 300 ms show only the second, at 800 ms. A deletion also cancels the waiting
    // text, which would otherwise appear after the file is gone.
    clearTimeout(timers.get(path));
    timers.delete(path);
    if (update.operation === 'delete') {
      for (const tab of findTabs(path)) noteDeletion(tab);
      return;
    }
    const timer = setTimeout(() => {
      timers.delete(path);
      for (const tab of findTabs(path)) void showLiveContent(tab.id, update);
      for (const file of pageFiles.get()) if (file.path === path) void showNewPageFiles(file.tabId);
    }, QUIET_MS);
    timers.set(path, timer);
  }

  function stop(): void {
    for (const timer of timers.values()) clearTimeout(timer);
  }
  return { receive, stop };
}

function findTabs(path: string): PreviewTab[] {
  return previewStore.get().tabs.filter((tab) => tab.metadata?.file_path === path);
}

function noteDeletion({ id, isDirty }: PreviewTab): void {
  // A tab with unsaved or freshly typed text stays open, since closing it would take that text
  // along.
  if (!isDirty && !isTypedInto(id)) {
    closeTab(id);
    return;
  }
  setStamp(id, ABSENT_FILE_STAMP);
  markTabUpdated(id);
}

/*
 * Starts the listeners that keep the preview tabs in step with the world around them, and returns
 * one function that ends them all. Changes in the store lead to a delayed write of the scope and
 * to a new choice of watched directories. Changes on disk come back as checks that mark tabs,
 * while agent frames and live file contents go to their own handlers. Signing out empties the
 * scopes that were left as well as the current one.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { FileRef } from '../../../../common/records/file.ts';
import { onSignOut } from '../../../base/auth/session.ts';
import {
  onPreviewDirectoryChange,
  previewWatchDirectoryKey,
  watchPreviewDirectories,
} from '../../explorer/preview-watch.ts';
import { getLastSegment } from '../../files/file-names.ts';
import { getFileRefPath } from '../../files/file-ref.ts';
import { markIfChanged, markIfPageFilesChanged } from '../disk.ts';
import { holdsText } from '../file-types.ts';
import { pageFiles } from '../page-files.ts';
import { persistCurrentScope } from '../scope.ts';
import { changePreview, clearPreviewForScope, previewStore } from '../store.ts';
import { forgetBrowserActivity, noteBrowserActivity } from './browser-activity.ts';
import { handToNextPage, leftScopes, takeOverFromLastPage } from './left-scopes.ts';
import { createLiveContent } from './live-content.ts';

const PERSIST_DELAY_MS = 150;
/** A page tells of each file by itself, and may read hundreds. */
const PAGE_FILES_DELAY_MS = 100;

/** Joins the tabs to storage, to the disk and to the agents, until the returned function is called. */
export function followTabs(): () => void {
  const liveContent = createLiveContent();
  const disposers = [
    keepStored(),
    keepWatched(),
    checkRestoredTabs(),
    liveContent.stop,
    ipcBridge.fileStream.contentUpdate.on(liveContent.receive),
    ipcBridge.conversation.responseStream.on(noteBrowserActivity),
    ipcBridge.realtime.reconnected.on(forgetBrowserActivity),
    onSignOut(
      () => {
        // Left scopes hold tabs outside the store, so emptying the store alone would leave their
        // texts in memory for whoever signs in next.
        leftScopes.clear();
        changePreview({ scopeKey: null });
        clearPreviewForScope();
      },
      () => [previewStore.get(), ...leftScopes.values()].some(({ tabs }) => tabs.some((tab) => tab.isDirty)),
    ),
  ];
  return () => {
    for (const dispose of disposers) dispose();
  };
}

function keepStored(): () => void {
  let seen = previewStore.get();
  // Started without waiting for a change, so the scope found at the start is written once too.
  let timer = setTimeout(persistCurrentScope, PERSIST_DELAY_MS);
  const unsubscribe = previewStore.subscribe(() => {
    const state = previewStore.get();
    // Compared by reference, so a store change that touches none of the three, such as a new
    // update mark, does not put off a waiting write.
    if (state.tabs === seen.tabs && state.activeTabId === seen.activeTabId && state.isOpen === seen.isOpen) return;
    seen = state;
    // Each change starts the wait anew: changes at 0 and 100 ms give a single write at 250 ms.
    clearTimeout(timer);
    timer = setTimeout(persistCurrentScope, PERSIST_DELAY_MS);
  });

  function leave(): void {
    // The page may be gone before a waiting timer fires, so this write cannot be delayed.
    persistCurrentScope();
    handToNextPage();
  }
  takeOverFromLastPage();
  window.addEventListener('pagehide', leave);
  return () => {
    window.removeEventListener('pagehide', leave);
    unsubscribe();
    clearTimeout(timer);
  };
}

/** A tab whose file changes is only marked; the panel offers to reload it. */
function keepWatched(): () => void {
  let watched = '';
  function syncPreviewWatchSubscriptions(): void {
    const { tabs } = previewStore.get();
    // Page files count only while their tab is open; those of a closed tab no longer keep a
    // directory watched.
    const ofPages = pageFiles.get().filter(({ tabId }) => tabs.some(({ id }) => id === tabId));
    const refs = [...tabs.map(({ metadata }) => metadata?.fileRef), ...ofPages.map(({ fileRef }) => fileRef)];
    const keys = new Set(refs.flatMap((fileRef) => previewWatchDirectoryKey(fileRef) ?? []));
    // A new Set is built on each run, so the keys are compared as joined text. Typing in a tab
    // changes the store but not this text, and the watches stay untouched.
    const wanted = [...keys].join();
    if (wanted !== watched) watchPreviewDirectories(keys);
    watched = wanted;
  }
  syncPreviewWatchSubscriptions();
  const unsubscribe = previewStore.subscribe(syncPreviewWatchSubscriptions);
  let timer: ReturnType<typeof setTimeout> | undefined;
  const unsubscribeFromPages = pageFiles.subscribe(() => {
    clearTimeout(timer);
    timer = setTimeout(syncPreviewWatchSubscriptions, PAGE_FILES_DELAY_MS);
  });
  const stopListening = onPreviewDirectoryChange((directoryKey, change) => {
    function isChanged(fileRef: FileRef | undefined): boolean {
      if (!fileRef || previewWatchDirectoryKey(fileRef) !== directoryKey) return false;
      // A change of kind 'directory' names no files, so it counts for each file under that key.
      // Otherwise the last segment of the file's path must be among the names.
      return change.kind === 'directory' || change.names.includes(getLastSegment(getFileRefPath(fileRef)));
    }
    for (const { id, metadata } of previewStore.get().tabs) {
      if (isChanged(metadata?.fileRef)) void markIfChanged(id);
      void markIfPageFilesChanged(id, ({ fileRef }) => isChanged(fileRef));
    }
  });
  return () => {
    unsubscribe();
    unsubscribeFromPages();
    clearTimeout(timer);
    stopListening();
    watchPreviewDirectories([]);
  };
}

/** Nobody watched their files while the scope was away. */
function checkRestoredTabs(): () => void {
  let checkedScope: string | null = null;
  function check(): void {
    const { scopeKey, tabs } = previewStore.get();
    if (scopeKey === checkedScope) return;
    // Noted before the checks start, so that store changes they cause return above. Only the
    // latest scope is remembered: going from A to B and back to A checks A again.
    checkedScope = scopeKey;
    for (const { id, content_type, metadata } of tabs) {
      if (holdsText(content_type) && metadata?.lastModified !== undefined) void markIfChanged(id);
      void markIfPageFilesChanged(id);
    }
  }
  check();
  return previewStore.subscribe(check);
}

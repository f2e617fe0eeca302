import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import type { FileRef } from '../../../common/records/file.ts';
import { ABSENT_FILE_STAMP, type LiveFileContent } from '../../../common/records/preview.ts';
import { BINARY_PREVIEW_TYPES, holdsText } from './file-types.ts';
import { havePageFilesChanged, type PageFile } from './page-files.ts';
import { readContent, readStamp } from './read-file.ts';
import { previewStore } from './store.ts';
import type { PreviewTab } from './tab.ts';
import { changeTab, clearTabUpdate, getTab, markTabUpdated, putFreshContent, setStamp } from './tabs/change.ts';
import { triggerPreviewReload } from './viewer.ts';

/** A tab's dealings with its file run one after another, so that each starts from the stamp that the last one left. */
const queues = new Map<string, Promise<unknown>>();

/** False for a tab that has no file to write to. Rejects with status 409 when the file has changed meanwhile. */
export function saveContent(tabId = previewStore.get().activeTabId ?? ''): Promise<boolean> {
  return inTurn(tabId, async () => {
    const tab = getTab(tabId);
    const file = tab?.metadata?.fileRef;
    if (!file || !holdsWholeText(tab)) return false;
    try {
      await ipcBridge.fs.writeContent.invoke({ file, data: tab.content, ifMatch: tab.metadata?.lastModified });
    } catch (error) {
      const isConflict = isBackendHttpError(error) && error.status === 409;
      // The window may have missed that an earlier save of the same text went well.
      const isSame = isConflict && (await readStamped(tab, file))?.content === tab.content;
      if (isConflict && !isSame) await noteConflict(tabId, file);
      if (!isSame) throw error;
    }
    // What was typed during the write is still unsaved.
    changeTab(tabId, ({ content }) => ({ originalContent: tab.content, isDirty: content !== tab.content }));
    await adoptStamp(tab, file);
    return true;
  });
}

/** Replaces the tab's content, unsaved or not, by the file's. */
export function reloadTabContent(tabId: string): Promise<boolean> {
  return inTurn(tabId, async () => {
    const tab = getTab(tabId);
    const file = tab?.metadata?.fileRef;
    if (!file || BINARY_PREVIEW_TYPES.includes(tab.content_type)) return false;
    const read = await readStamped(tab, file);
    // Meanwhile the user may have typed, or another file may have taken the tab's place.
    const now = getTab(tabId);
    if (!read || now?.content !== tab.content || now.metadata?.fileRef !== file) return false;
    putFreshContent(tabId, read.content, read.lastModified);
    return true;
  });
}

/** Marks the tab unless it shows this version already, as after its own save. */
export function markIfChanged(tabId: string): Promise<void> {
  return inTurn(tabId, async () => {
    const file = getTab(tabId)?.metadata?.fileRef;
    const stamp = file && (await readStamp(file));
    const now = getTab(tabId)?.metadata;
    if (!file || now?.fileRef !== file || (stamp !== undefined && stamp === now.lastModified)) return;
    if (!(await adoptOwnText(tabId, file))) markTabUpdated(tabId);
  });
}

/** For a view that reads the file by itself, anew with each stamp. False when there is no new one, or no file any more. */
export function adoptNewStamp(tabId: string): Promise<boolean> {
  return inTurn(tabId, async () => {
    const file = getTab(tabId)?.metadata?.fileRef;
    const stamp = file && (await readStamp(file));
    const now = getTab(tabId)?.metadata;
    if (stamp === undefined || stamp === ABSENT_FILE_STAMP || now?.fileRef !== file) return false;
    clearTabUpdate(tabId);
    if (stamp === now?.lastModified) return false;
    setStamp(tabId, stamp);
    return true;
  });
}

/** For what a previewed page has read besides its own text: it is marked as for that. */
export async function markIfPageFilesChanged(tabId: string, isMeant?: (file: PageFile) => boolean): Promise<void> {
  if (!(await havePageFilesChanged(tabId, isMeant))) return;
  // The page of unsaved text loads anew with each key, and Refresh would throw that text away.
  if (getTab(tabId)?.isDirty) triggerPreviewReload(tabId);
  else markTabUpdated(tabId);
}

/** Loads the page anew if it has read what has changed since. */
export async function showNewPageFiles(tabId: string): Promise<void> {
  if (!(await havePageFilesChanged(tabId)) || !triggerPreviewReload(tabId)) return;
  clearTabUpdate(tabId);
  // The mark may have stood for the tab's own text.
  await markIfChanged(tabId);
}

/** Shows what an agent has written, but never over the user's own text. */
export async function showLiveContent(tabId: string, update: LiveFileContent): Promise<void> {
  await inTurn(tabId, async () => {
    const tab = getTab(tabId);
    if (tab?.metadata?.file_path !== update.file_path) return;
    const { lastModified = 0, oversized } = tab.metadata;
    if (tab.isDirty || update.last_modified < lastModified || !holdsText(tab.content_type) || oversized) return;
    putFreshContent(tabId, update.content, update.last_modified);
  });
  // A tab is marked also when it is shown: the file may have changed again since.
  await markIfChanged(tabId);
}

/** What these tabs have begun comes first, and what they begin meanwhile waits: their files get another place. */
export async function withFilesAtRest<Result>(tabIds: readonly string[], work: () => Promise<Result>): Promise<Result> {
  const end = Promise.withResolvers<void>();
  const atRest = tabIds.map(
    (tabId) =>
      new Promise<void>((resolve) => {
        void inTurn(tabId, () => {
          resolve();
          return end.promise;
        });
      }),
  );
  try {
    await Promise.all(atRest);
    return await work();
  } finally {
    end.resolve();
  }
}

function holdsWholeText({ content_type, metadata = {} }: PreviewTab): boolean {
  return holdsText(content_type) && !metadata.oversized && !metadata.truncated && !metadata.missingFile;
}

/** A deleted file can't be reloaded. The user has been told once; the next save puts it back. */
async function noteConflict(tabId: string, file: FileRef): Promise<void> {
  if ((await readStamp(file)) === ABSENT_FILE_STAMP) setStamp(tabId, ABSENT_FILE_STAMP);
  else markTabUpdated(tabId);
}

/** A save whose answer was lost, as by a reload in its middle, has left the file with the tab's own unsaved text. */
async function adoptOwnText(tabId: string, file: FileRef): Promise<boolean> {
  const tab = getTab(tabId);
  if (!tab?.isDirty) return false;
  const read = await readStamped(tab, file);
  const now = getTab(tabId);
  if (!read || now?.content !== read.content || now.metadata?.fileRef !== file) return false;
  putFreshContent(tabId, read.content, read.lastModified);
  return true;
}

/** Someone may have written just after us, and the stamp of their version would let the next save overwrite it. */
async function adoptStamp(written: PreviewTab, file: FileRef): Promise<void> {
  const read = await readStamped(written, file);
  if (!read) return;
  if (read.content !== written.content) return markTabUpdated(written.id);
  setStamp(written.id, read.lastModified);
  clearTabUpdate(written.id);
}

async function readStamped({ content_type }: PreviewTab, file: FileRef) {
  try {
    const { lastModified } = await ipcBridge.fs.getContentMetadata.invoke({ file });
    return { lastModified, content: await readContent(file, content_type) };
  } catch (error) {
    console.warn('[preview] A file could not be read again:', error);
    return undefined;
  }
}

function inTurn<Result>(tabId: string, work: () => Promise<Result>): Promise<Result> {
  const turn = (queues.get(tabId)?.then(work, work) ?? work()).finally(() => {
    if (queues.get(tabId) === turn) queues.delete(tabId);
  });
  queues.set(tabId, turn);
  return turn;
}

import type { FileRef } from '../../../common/records/file.ts';
import { createStore } from '../../base/react/store.ts';
import { makeLocalFileRef } from '../files/file-ref.ts';
import { getCurrentProjectId } from '../projects/current-project.ts';
import { resolveProjectFileRef } from '../projects/resolve-ref.ts';
import { readStamp } from './read-file.ts';

export interface PageFile {
  tabId: string;
  path: string;
  /** The file's facts are missing until they have been asked for. */
  fileRef?: FileRef;
  lastModified?: number;
}

/** What previewed HTML pages have read besides their own text: styles, scripts, pictures. */
export const pageFiles = createStore<readonly PageFile[]>([]);

/** At the moment in which the page reads it. */
export async function notePageFile(tabId: string, path: string): Promise<void> {
  const isSame = (file: PageFile) => file.tabId === tabId && file.path === path;
  const reading: PageFile = { tabId, path, fileRef: pageFiles.get().find(isSame)?.fileRef };
  pageFiles.update((files) => [...files.filter((file) => !isSame(file)), reading]);
  const [lastModified, fileRef] = await Promise.all([
    readStamp(makeLocalFileRef(path)),
    reading.fileRef ?? resolveProjectFileRef(makeLocalFileRef(path), getCurrentProjectId()),
  ]);
  pageFiles.update((files) => files.map((file) => (file === reading ? { ...file, fileRef, lastModified } : file)));
}

/** For a page that loads anew. What it still needs may come from the browser's memory, and not be told again. */
export function notePageFilesAgain(tabId: string): void {
  for (const file of pageFiles.get()) if (file.tabId === tabId) void notePageFile(tabId, file.path);
}

export function forgetPageFiles(tabId: string): void {
  pageFiles.update((files) => files.filter((file) => file.tabId !== tabId));
}

/** With `isMeant` only those are asked for: a page may have read hundreds. */
export async function havePageFilesChanged(tabId: string, isMeant = (_: PageFile) => true): Promise<boolean> {
  const ofPage = pageFiles.get().filter((file) => file.tabId === tabId && file.lastModified !== undefined);
  const known = ofPage.filter(isMeant);
  const stamps = await Promise.all(known.map(({ path }) => readStamp(makeLocalFileRef(path))));
  return known.some(({ lastModified }, index) => (stamps[index] ?? lastModified) !== lastModified);
}

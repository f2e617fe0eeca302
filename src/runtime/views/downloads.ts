import { constants, copyFile, mkdir, rm } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { ViewReport } from '../types.ts';
import { hasErrorCode } from '../values.ts';

/** A page may start this many by itself, or after one click. */
const DOWNLOADS_PER_INPUT = 10;

interface Downloader {
  browserContextId?: string;
  view: { report(report: ViewReport): void; countDownload(): number };
}
type FindDownloader = (frameId: string) => Downloader | undefined;

/** Moves finished downloads from `incoming` into `folder`. Left to the browser, one would replace a file of its name. */
export function collectDownloads(browser: Session, incoming: string, folder: string, findDownloader: FindDownloader) {
  const underWay = new Map<string, { name: string; view: Downloader['view'] | undefined; excess: number }>();

  browser.on('Browser.downloadWillBegin', ({ guid, frameId, suggestedFilename }) => {
    const { view, browserContextId } = findDownloader(frameId) ?? {};
    const excess = (view?.countDownload() ?? 0) - DOWNLOADS_PER_INPUT;
    underWay.set(guid, { name: basename(suggestedFilename), view, excess });
    if (excess > 0) browser.send('Browser.cancelDownload', { guid, browserContextId }).catch(ignoreIfGone);
  });
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    const download = underWay.get(guid);
    if (!download || state === 'inProgress') return;
    underWay.delete(guid);
    const { name, view, excess } = download;
    const file = join(incoming, guid);
    // One notice tells of all that are refused.
    const fail = () => (excess <= 1 ? view?.report({ type: 'download-failed', value: name }) : undefined);
    if (state === 'canceled') return fail();
    // A small file is complete before it can be cancelled.
    if (excess > 0) return void rm(file, { force: true }).then(fail, fail);
    moveUnderFreeName(file, folder, name).then((value) => view?.report({ type: 'downloaded', value }), fail);
  });
  return { isDownloading: () => underWay.size > 0 };
}

async function moveUnderFreeName(file: string, folder: string, wanted: string): Promise<string> {
  const { name, ext } = parse(wanted);
  await mkdir(folder, { recursive: true });
  for (let count = 0; ; count++) {
    const path = join(folder, count === 0 ? wanted : `${name} (${count})${ext}`);
    try {
      await copyFile(file, path, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
      await rm(file);
      return path;
    } catch (error) {
      if (!hasErrorCode(error, 'EEXIST')) throw error;
    }
  }
}

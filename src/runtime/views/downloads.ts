import { constants, copyFile, mkdir, rm } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import type { Session } from '../browser/connection.ts';
import type { ViewReport } from '../types.ts';
import { hasErrorCode } from '../values.ts';

type FindView = (frameId: string) => { report(report: ViewReport): void } | undefined;

/** Moves finished downloads from `incoming` into `folder`. Left to the browser, one would replace a file of its name. */
export function collectDownloads(browser: Session, incoming: string, folder: string, findView: FindView) {
  const underWay = new Map<string, { name: string; view: ReturnType<FindView> }>();

  browser.on('Browser.downloadWillBegin', ({ guid, frameId, suggestedFilename }) => {
    underWay.set(guid, { name: basename(suggestedFilename), view: findView(frameId) });
  });
  browser.on('Browser.downloadProgress', ({ guid, state }) => {
    const download = underWay.get(guid);
    if (!download || state === 'inProgress') return;
    underWay.delete(guid);
    const { name, view } = download;
    const fail = () => view?.report({ type: 'download-failed', value: name });
    if (state === 'canceled') return fail();
    moveUnderFreeName(join(incoming, guid), folder, name).then(
      (value) => view?.report({ type: 'downloaded', value }),
      fail,
    );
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

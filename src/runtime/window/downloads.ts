import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Download } from '../types.ts';

/** The browser's own notice hangs on its toolbar, which our windows don't have. */
export async function followDownloads(browser: Session, report: (download: Download) => void): Promise<void> {
  const underWay = new Map<string, string>();
  browser.on('Browser.downloadWillBegin', ({ guid, suggestedFilename }) => underWay.set(guid, suggestedFilename));
  browser.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
    const name = underWay.get(guid);
    if (name === undefined || state === 'inProgress') return;
    underWay.delete(guid);
    // A browser may be too old to say where it has put the file.
    report(state === 'completed' ? { name, path: filePath || name } : { name });
  });
  await browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }).catch(ignoreIfGone);
}

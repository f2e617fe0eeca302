import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Download } from '../types.ts';

/** The browser's own notice hangs on its toolbar, which our windows don't have. */
export async function followDownloads(browser: Session, report: (download: Download) => void): Promise<void> {
  const underWay = new Map<string, { name: string; url: string }>();
  browser.on('Browser.downloadWillBegin', ({ guid, url, suggestedFilename: name }) =>
    underWay.set(guid, { name, url }),
  );
  browser.on('Browser.downloadProgress', ({ guid, state, filePath }) => {
    const download = underWay.get(guid);
    if (!download || state === 'inProgress') return;
    underWay.delete(guid);
    const { name, url } = download;
    // A browser may be too old to say where it has put the file.
    if (state === 'completed') report({ name, path: filePath || name });
    // The viewer of PDFs asks where to save, and the person may have cancelled. The page's own files come without it.
    else if (url.startsWith('blob:')) report({ name });
  });
  await browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true }).catch(ignoreIfGone);
}

import { isAbsolute, relative, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { Protocol } from 'devtools-protocol';
import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { ViewReport, ViewSource } from '../types.ts';
import { createSerialQueue, pollUntil } from '../waiting.ts';

const HISTORY_PATIENCE_MS = 1_000;
/** For each other failure the browser has a page with words. */
const NAME_REFUSAL = `document.body.firstChild ?? document.body.append(
  performance.getEntriesByType('navigation')[0]?.responseStatus === 401
    ? '401 Unauthorized'
    : '407 Proxy Authentication Required')`;
const HTML_HEADERS = [
  { name: 'content-type', value: 'text/html; charset=utf-8' },
  { name: 'cache-control', value: 'no-store' },
];

/** Loads a view's pages and reports how that goes. */
export function followNavigation(
  page: Session,
  mainFrameId: string,
  report: (report: ViewReport) => void,
  prepareToLeave: () => Promise<void>,
) {
  // The history has to be asked for, and no later report may overtake the one that waits for it.
  const enqueue = createSerialQueue();
  const tell = (entry: ViewReport) => void enqueue(async () => report(entry));
  const readHistory = () => page.send('Page.getNavigationHistory').catch(ignoreIfGone);
  let source: ViewSource = { url: 'about:blank' };
  let url = source.url;
  let forgetsHistory = false;
  let lastError: string | undefined;
  let hasFailed = false;

  function noteAddress(address: string): void {
    url = address;
    const isFirst = forgetsHistory;
    forgetsHistory = false;
    void enqueue(async () => {
      let history: Awaited<ReturnType<typeof readHistory>>;
      // A new document is announced a moment before the browser takes commands about it.
      await pollUntil(async () => {
        if (isFirst && !(await page.send('Page.resetNavigationHistory').then(() => true, ignoreIfGone))) return false;
        history = await readHistory();
        return history !== undefined;
      }, HISTORY_PATIENCE_MS);
      const { currentIndex = 0, entries = [] } = history ?? {};
      report({
        type: 'navigated',
        url: address,
        canGoBack: currentIndex > 0,
        canGoForward: currentIndex < entries.length - 1,
      });
    });
  }

  page.on('Page.frameStartedLoading', ({ frameId }) => frameId === mainFrameId && tell({ type: 'loading-started' }));
  page.on('Page.frameStoppedLoading', ({ frameId }) => frameId === mainFrameId && tell({ type: 'loading-stopped' }));
  page.on('Page.domContentEventFired', () => {
    if (hasFailed) void page.evaluate(NAME_REFUSAL).catch(ignoreIfGone);
    tell({ type: 'document-ready' });
  });
  page.on('Page.loadEventFired', () => tell({ type: 'load-finished' }));
  page.on('Page.navigatedWithinDocument', (event) => event.frameId === mainFrameId && noteAddress(event.url));
  page.on('Page.frameNavigated', ({ frame }) => {
    const isMainFrame = !frame.parentId;
    if (isMainFrame) {
      hasFailed = Boolean(frame.unreachableUrl);
      noteAddress(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    }
    if (!frame.unreachableUrl) return;
    const errorCode = lastError ?? 'net::ERR_FAILED';
    lastError = undefined;
    tell({ type: 'load-failed', errorCode, errorDescription: errorCode, isMainFrame, url: frame.unreachableUrl });
  });
  page.on('Fetch.requestPaused', (request) => void answer(request).catch(ignoreIfGone));

  function answer({ requestId, request, resourceType }: Protocol.Fetch.RequestPausedEvent): Promise<unknown> {
    const isSource = resourceType === 'Document' && request.url.split('?')[0] === source.url;
    if (isSource && source.text !== undefined) {
      const body = Buffer.from(source.text).toString('base64');
      return page.send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders: HTML_HEADERS, body });
    }
    const isFile = request.url.startsWith('file:');
    const path = isFile ? getFilePath(request.url) : undefined;
    // An address that names no path of this machine is not below the folder either.
    if (isFile && source.fileRoot && (!path || !isBelow(source.fileRoot, path))) {
      return page.send('Fetch.failRequest', { requestId, errorReason: 'AccessDenied' });
    }
    if (path && !isSource) report({ type: 'file-read', path });
    return page.send('Fetch.continueRequest', { requestId });
  }

  async function load(next: ViewSource): Promise<void> {
    await prepareToLeave();
    const wasIntercepting = isIntercepted(source);
    source = { ...next, url: URL.parse(next.url)?.href ?? next.url };
    forgetsHistory = Boolean(next.startsOver);
    if (isIntercepted(source)) {
      const patterns = [{ urlPattern: 'file:*' }, { resourceType: 'Document' as const }];
      await page.send('Fetch.enable', { patterns }).catch(ignoreIfGone);
    } else if (wasIntercepting) {
      await page.send('Fetch.disable').catch(ignoreIfGone);
    }
    // Answered only once the server has, which may be never.
    page.send('Page.navigate', { url: source.url }).then(
      ({ errorText, isDownload }) => {
        // Whoever kept the address of a download would fetch it again each time the view is opened.
        if (isDownload) noteAddress(url);
        else lastError = errorText;
      },
      (error: Error) => {
        const failure = { errorCode: 'net::ERR_INVALID_URL', errorDescription: error.message };
        tell({ type: 'load-failed', ...failure, isMainFrame: true, url: next.url });
      },
    );
  }

  return {
    getUrl: () => url,
    /** Reports in turn with the news of the loads: a title must not come before the end of the page before. */
    tell,
    load,
    /** The page was not left after all, though windows show the next address already. */
    stay(): void {
      noteAddress(url);
      tell({ type: 'loading-stopped' });
    },
    async reload(): Promise<void> {
      await prepareToLeave();
      await page.send('Page.reload', {}).catch(ignoreIfGone);
    },
    async go(step: number): Promise<void> {
      await prepareToLeave();
      const history = await readHistory();
      const entry = history?.entries[history.currentIndex + step];
      if (entry) await page.send('Page.navigateToHistoryEntry', { entryId: entry.id }).catch(ignoreIfGone);
    },
  };
}

function isIntercepted({ text, url }: ViewSource): boolean {
  return text !== undefined || url.startsWith('file:');
}

function getFilePath(address: string): string | undefined {
  try {
    return fileURLToPath(address);
  } catch {
    return undefined;
  }
}

function isBelow(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way.split(sep)[0] !== '..' && !isAbsolute(way);
}

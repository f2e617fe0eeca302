import { ignoreIfGone, type Session } from '../browser/connection.ts';
import type { Emitter } from '../emitter.ts';
import type { Site, WindowEvents } from '../types.ts';
import { pollUntil } from '../waiting.ts';

const SETTLING_TIMEOUT_MS = 2_000;
const EXTERNAL_PROTOCOLS = ['http:', 'https:', 'mailto:'];

/** Loads pages of the site into a window, tells how that goes, and lets no other page in. */
export function createNavigation(page: Session, mainFrameId: string, site: Site, events: Emitter<WindowEvents>) {
  const blankUrl = new URL(site.blankPath, site.origin).href;
  const isOnSite = (address: string) => URL.parse(address)?.origin === site.origin;
  let url = '';
  let isShowingSite = false;
  let isLeaving = false;
  let isReloading = false;
  let isDead = false;

  events.on('page-gone', () => {
    isDead = true;
  });

  function reportLink(address: string): void {
    const isExternal = !isOnSite(address) && EXTERNAL_PROTOCOLS.includes(URL.parse(address)?.protocol ?? '');
    if (isExternal) events.emit('external-link', address);
  }

  /** A page is announced a moment before it takes this command. */
  const forgetFormerPages = () => page.send('Page.resetNavigationHistory').then(() => true, ignoreIfGone);

  // The page itself can't tell a reload that begins in the browser from a close.
  page.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
    if (frameId === mainFrameId) isReloading = navigationType.startsWith('reload');
  });
  page.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id !== mainFrameId) return;
    isReloading = false;
    isShowingSite = false;
    if (frame.url === blankUrl) return;
    // Going back would lead to the blank page.
    if (isLeaving) void pollUntil(forgetFormerPages, SETTLING_TIMEOUT_MS);
    url = frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
    isShowingSite = !frame.unreachableUrl;
    isLeaving = false;
  });
  page.on('Page.navigatedWithinDocument', (event) => {
    if (event.frameId !== mainFrameId) return;
    url = event.url;
    events.emit('navigated-in-page', url);
  });
  page.on('Page.domContentEventFired', () => isShowingSite && events.emit('ready-to-show'));
  page.on('Page.loadEventFired', () => isShowingSite && events.emit('load-finished'));
  page.on('Page.windowOpen', (event) => event.userGesture && reportLink(event.url));
  // The page diverts its own links; this stops what it cannot see, such as a redirect or a frame that aims at the top.
  page.on('Fetch.requestPaused', ({ requestId, frameId, request, responseStatusCode = 0 }) => {
    if (frameId === mainFrameId && responseStatusCode >= 400) {
      // The browser would show the error's text and call that a finished load.
      void page.send('Fetch.failRequest', { requestId, errorReason: 'Failed' }).catch(ignoreIfGone);
      return;
    }
    const isAllowed = frameId !== mainFrameId || isOnSite(request.url);
    const answer = isAllowed
      ? page.send('Fetch.continueRequest', { requestId })
      : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    void answer.catch(ignoreIfGone);
    if (!isAllowed) reportLink(request.url + (request.urlFragment ?? ''));
  });

  async function navigate(address: string): Promise<void> {
    const { loaderId, errorText } = await page.send('Page.navigate', { url: address });
    if (errorText) {
      events.emit('load-failed', {
        errorCode: errorText.replace('net::', ''),
        errorDescription: errorText,
        validatedURL: address,
        isMainFrame: true,
      });
      throw new Error(`Could not load ${address}: ${errorText}`);
    }
    // Only the fragment differed, so the page is still the old one.
    if (!loaderId) {
      await pollUntil(async () => url === address, SETTLING_TIMEOUT_MS);
      await page.send('Page.reload', {});
    }
  }

  async function load(path: string): Promise<void> {
    const address = new URL(path, site.origin).href;
    if (!isOnSite(address)) throw new Error(`${address} is not a page of ${site.origin}`);
    const loaded = Promise.withResolvers<void>();
    const subscriptions = [
      events.on('load-finished', () => isLeaving || loaded.resolve()),
      events.on('page-gone', () => loaded.reject(new Error(`The page died while loading ${address}`))),
      events.on('closed', () => loaded.reject(new Error(`The window closed while loading ${address}`))),
    ];
    isLeaving = true;
    try {
      await Promise.all([navigate(address), loaded.promise]);
    } finally {
      isLeaving = false;
      for (const unsubscribe of subscriptions) unsubscribe();
    }
  }

  return {
    getUrl: () => url,
    /** Whether the present page is about to be replaced, by `load` or by a reload. */
    isLeaving: () => isLeaving || isReloading,
    isDead: () => isDead,
    /** Gives a window whose page has died a new process, which then works off the commands that waited for one. */
    async revive(): Promise<void> {
      isDead = false;
      await page.send('Page.navigate', { url: blankUrl });
    },
    reportLink,
    load,
    async install(): Promise<void> {
      await Promise.all([
        page.send('Page.enable', {}),
        page.send('Fetch.enable', {
          patterns: [
            { resourceType: 'Document' },
            { resourceType: 'Document', requestStage: 'Response', urlPattern: `${site.origin}/*` },
          ],
        }),
      ]);
    },
  };
}

import { setTimeout as delay } from 'node:timers/promises';
import { ignoreIfGone } from '../browser/connection.ts';
import { runInFrames } from '../browser/frame-script.ts';
import type { Browser } from '../browser/launch.ts';
import { setSiteCookie } from '../browser/site.ts';
import type { SetTrueZoom } from '../browser/zoom.ts';
import { Emitter, isAllowed } from '../emitter.ts';
import type { AppWindow, Bounds, DesktopOptions, WindowEvents, WindowOptions } from '../types.ts';
import { createDevtools } from './devtools.ts';
import { watchHealth } from './health.ts';
import { createNavigation } from './navigation.ts';
import { FRAME_GUARD, PageLink } from './page-link.ts';
import { Placement } from './placement.ts';
import { createVisibility } from './visibility.ts';
import { createZoom } from './zoom.ts';

/** So many dialogs, each so soon after the last, are no document's honest questions. */
const MAX_DIALOGS = 5;
const DIALOG_PAUSE_MS = 1_000;
/** Frames in a sandbox can show no dialogs. */
const EMPTY_OPEN_FRAMES = `for (const frame of document.querySelectorAll('iframe:not([sandbox])')) frame.src = 'about:blank'`;

interface BlankWindow {
  browser: Browser;
  desktop: DesktopOptions;
  setTrueZoom: SetTrueZoom;
  /** The page's id, which is also that of its main frame. */
  targetId: string;
}

/** Takes charge of a window that has just opened. */
export async function attachWindow(
  { browser: connection, desktop, setTrueZoom, targetId }: BlankWindow,
  options: WindowOptions & { bounds: Bounds },
): Promise<AppWindow> {
  const { browser, attach, processId } = connection;
  const [page, { windowId }] = await Promise.all([
    attach(targetId),
    browser.send('Browser.getWindowForTarget', { targetId }),
  ]);
  const events = new Emitter<WindowEvents>();
  const link = new PageLink(page, targetId, desktop.site);
  const navigation = createNavigation(page, targetId, desktop.site, events);
  const placement = new Placement(browser, windowId, events, options);
  const getTitle = async () => (await browser.send('Target.getTargetInfo', { targetId })).targetInfo.title;
  const visibility = createVisibility({ processId, isHeadless: desktop.isHeadless ?? false, getTitle }, placement);
  const devtools = createDevtools(browser, targetId, events);
  const setZoom = createZoom(page, (factor) => setTrueZoom(windowId, factor), events);
  watchHealth(browser, page, targetId, events);

  const closed = Promise.withResolvers<void>();
  let isClosed = false;
  let isFocused = false;
  let isGuarded = false;
  let dismissedDialogs = 0;
  let lastDialogAt = 0;

  page.on('detached', () => {
    isClosed = true;
    closed.resolve();
    events.emit('closed');
  });
  link.on('message', (message) => {
    if (message.type === 'shortcut') events.emit('shortcut', message.input);
    if (message.type === 'link') navigation.reportLink(message.url);
    if (message.type === 'focus') isFocused = message.isFocused;
    // A window that gains or loses the focus may have been moved as well.
    if (message.type === 'placed' || message.type === 'focus') placement.lookSoon();
  });

  const mayClose = () => !isGuarded || isAllowed((event) => events.emit('close', event));
  const armGuard = () => link.post({ type: 'close-guard', isOn: isGuarded });
  events.on('ready-to-show', () => isGuarded && void armGuard());
  page.on('Page.javascriptDialogOpening', ({ type }) => {
    // The application asks in its own way. Any other dialog is a document's, such as a PDF's, speaking in our name.
    const accept = type === 'beforeunload' && (navigation.isLeaving() || mayClose());
    void page.send('Page.handleJavaScriptDialog', { accept }).catch(ignoreIfGone);
    if (type === 'beforeunload') return;
    dismissedDialogs = Date.now() - lastDialogAt < DIALOG_PAUSE_MS ? dismissedDialogs + 1 : 1;
    lastDialogAt = Date.now();
    // A document that asks without end would keep the person's clicks from the whole window.
    if (dismissedDialogs === MAX_DIALOGS) void page.evaluate(EMPTY_OPEN_FRAMES).catch(ignoreIfGone);
  });

  /** An action that does nothing on a closed window, also when the window closes meanwhile. */
  function action<Values extends unknown[]>(work: (...values: Values) => Promise<unknown>) {
    return async (...values: Values): Promise<void> => {
      try {
        if (!isClosed) await work(...values);
      } catch (error) {
        // The browser may refuse a command just before it tells us that the window is gone.
        if (await browser.send('Browser.getWindowBounds', { windowId }).catch(ignoreIfGone)) throw error;
      }
    };
  }

  /** A dead page answers only after the next load, which the caller might be about to ask for. */
  function pageAction<Values extends unknown[]>(work: (...values: Values) => Promise<unknown>) {
    return action(async (...values: Values) => {
      const died = Promise.withResolvers<void>();
      const stopListening = events.on('page-gone', () => died.resolve());
      if (navigation.isDead()) died.resolve();
      await Promise.race([work(...values), died.promise]).finally(stopListening);
    });
  }

  async function load(url: string): Promise<void> {
    if (navigation.isDead()) await navigation.revive();
    // A window that closed while this one opened may have taken the cookie with it.
    await Promise.all([setSiteCookie(browser, desktop.site), link.whenScriptIsSet()]);
    await navigation.load(url);
  }

  const focus = action(() => page.send('Page.bringToFront'));

  await Promise.all([
    placement.setBounds(options.bounds),
    navigation.install(),
    link.install(options.startScript ?? ''),
    // A frame has the keys to itself while the person works in it, and Control+W would close the whole window.
    runInFrames(connection, page, { ...FRAME_GUARD, hear: (key) => void link.post({ type: 'key', key }) }),
    page.evaluate(dressBlankPage(options)).catch(ignoreIfGone),
  ]);
  if (options.isMaximized) await placement.setState('maximized');
  if (options.isHidden) await visibility.hide();

  return {
    on: (name, listener) => events.on(name, listener),
    id: windowId,
    get isClosed() {
      return isClosed;
    },
    get isVisible() {
      return !isClosed && !visibility.isHidden();
    },
    get isFocused() {
      return isFocused && !isClosed && !visibility.isHidden() && placement.state !== 'minimized';
    },
    get isDevtoolsOpen() {
      return !isClosed && devtools.isOpen();
    },
    get state() {
      return placement.state;
    },
    get normalBounds() {
      return placement.normalBounds;
    },
    get url() {
      return navigation.getUrl();
    },
    load,
    reload: action(() => load(navigation.getUrl())),
    setTitle: pageAction((title) => page.evaluate(`document.title = ${JSON.stringify(title)}`)),
    setStartScript: pageAction((script) => link.setStartScript(script)),
    handle: (channel, handler) => link.handle(channel, handler),
    send: (channel, payload) => void link.post({ type: 'push', channel, payload }),
    setBounds: action((bounds) => placement.setBounds(bounds)),
    minimize: action(() => placement.setState('minimized')),
    maximize: action(() => placement.setState('maximized')),
    restore: action(() => placement.restore()),
    show: action(() => visibility.show().then(focus)),
    focus,
    hide: action(visibility.hide),
    setCloseGuard: pageAction((isOn) => {
      isGuarded = isOn;
      return armGuard();
    }),
    close: action(async () => {
      if (mayClose()) await Promise.all([browser.send('Target.closeTarget', { targetId }), closed.promise]);
    }),
    async endIfStuck(patienceMs) {
      // Only silence counts. A page that is replaced meanwhile, as at a start, fails the question.
      const answer = page.evaluate('true').catch(() => true);
      if (await Promise.race([answer, delay(patienceMs, false, { ref: false })])) return false;
      // From now on nobody should bring the page back.
      isClosed = true;
      // The browser waits for the page's consent, and takes its death for that. A hanging page hears nothing else.
      await browser.send('Target.closeTarget', { targetId }).catch(ignoreIfGone);
      void page.send('Page.crash').catch(ignoreIfGone);
      await closed.promise;
      return true;
    },
    setZoom: pageAction(setZoom),
    setDevtoolsOpen: devtools.setOpen,
    async captureScreenshot() {
      return Buffer.from((await page.send('Page.captureScreenshot', { format: 'png' })).data, 'base64');
    },
  };
}

function dressBlankPage({ title, backgroundColor = '' }: WindowOptions): string {
  return `document.title = ${JSON.stringify(title)};
    document.documentElement.style.background = ${JSON.stringify(backgroundColor)};`;
}

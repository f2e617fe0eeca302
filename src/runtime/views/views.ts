import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { getViewArguments } from '../browser/arguments.ts';
import { ignoreIfGone } from '../browser/connection.ts';
import { type Browser, launchBrowser } from '../browser/launch.ts';
import { listProfileFolders } from '../browser/profile.ts';
import type { EmbeddedView, Views, ViewsOptions } from '../types.ts';
import { createSerialQueue } from '../waiting.ts';
import { collectDownloads } from './downloads.ts';
import { answerProxies } from './proxy-login.ts';
import { attachView } from './view.ts';

const IDLE_MS = 60_000;

interface OpenView {
  view: Awaited<ReturnType<typeof attachView>>;
  isKept: boolean;
  browserContextId?: string;
}

/**
 * The views are pages of a second browser, which starts with the first of them. It holds none of the application's
 * windows, so nothing that steers a view can reach those.
 */
export function createViews(options: ViewsOptions): Views {
  const enqueue = createSerialQueue();
  const views = new Map<string, OpenView>();
  let running: (Browser & { downloadPath: string; isDownloading(): boolean }) | undefined;
  let idleTimer: NodeJS.Timeout | undefined;
  let isStopped = false;
  /** The browser drops cookies without an expiry with its last page; a sign-in should last as long as we run. */
  let sessionCookies: Protocol.Network.Cookie[] = [];

  async function start() {
    const started = await launchBrowser(options, (profileFolder) => getViewArguments({ profileFolder }));
    const { browser } = started;
    await answerProxies(browser, options.proxies ?? []);
    const downloadPath = join(started.profileFolder, 'Incoming');
    browser.on('detached', () => {
      if (running?.browser === browser) running = undefined;
    });
    browser.on('Target.targetCreated', ({ targetInfo: { type, subtype, targetId } }) => {
      if (type !== 'page' || subtype) return;
      // In its turn: a page of ours is announced before we know its id.
      void enqueue(async () => {
        if (!views.has(targetId)) await browser.send('Target.closeTarget', { targetId }).catch(ignoreIfGone);
      });
    });
    const findView = (frameId: string) => [...views.values()].find(({ view }) => view.hasFrame(frameId));
    return { ...started, downloadPath, ...collectDownloads(browser, downloadPath, options.downloadFolder, findView) };
  }

  async function open(isKept: boolean): Promise<EmbeddedView> {
    if (isStopped) throw new Error('The application is quitting');
    running ??= await start();
    const connection = running;
    const { browser, downloadPath } = connection;
    const context = isKept ? undefined : await browser.send('Target.createBrowserContext', {});
    await Promise.all([
      // Whatever is not in the list is denied. Many pages ask for this one before they copy.
      browser.send('Browser.grantPermissions', { ...context, permissions: ['clipboardSanitizedWrite'] }),
      browser.send('Browser.setDownloadBehavior', {
        ...context,
        behavior: 'allowAndName',
        downloadPath,
        eventsEnabled: true,
      }),
      // A cookie that the browser refuses costs one sign-in, which is no reason to show no page.
      ...(isKept ? sessionCookies.splice(0) : []).map((cookie) =>
        browser.send('Storage.setCookies', { cookies: [cookie] }).catch(ignoreIfGone),
      ),
    ]);
    const { targetId } = await browser.send('Target.createTarget', { ...context, url: 'about:blank', newWindow: true });

    async function dispose(): Promise<void> {
      views.delete(targetId);
      if (isKept && ![...views.values()].some((other) => other.isKept)) {
        const stored = await browser.send('Storage.getCookies', {}).catch(ignoreIfGone);
        sessionCookies = stored?.cookies.filter(({ session }) => session) ?? [];
      }
      await browser.send('Target.closeTarget', { targetId }).catch(ignoreIfGone);
      if (context) await browser.send('Target.disposeBrowserContext', context).catch(ignoreIfGone);
      stopWhenIdle();
    }

    const view = await attachView(connection, targetId, () => enqueue(dispose)).catch(async (error: unknown) => {
      await dispose();
      throw error;
    });
    views.set(targetId, { view, isKept, ...context });
    return view;
  }

  function stopWhenIdle(): void {
    clearTimeout(idleTimer);
    idleTimer = setTimeout(() => {
      if (running?.isDownloading()) stopWhenIdle();
      else void enqueue(async () => views.size === 0 && stopBrowser());
    }, options.idleMs ?? IDLE_MS).unref();
  }

  async function stopBrowser(): Promise<void> {
    const stopping = running;
    running = undefined;
    await stopping?.stop();
  }

  return {
    open: (storage) => enqueue(() => open(storage === 'kept')),
    clearData: () =>
      enqueue(async () => {
        // No command clears the storage of all sites, their caches and what they were told of logins.
        await stopBrowser();
        sessionCookies = [];
        for (const folder of listProfileFolders(options)) {
          await rm(folder, { recursive: true, force: true, maxRetries: 5 });
        }
      }),
    stop() {
      isStopped = true;
      clearTimeout(idleTimer);
      return enqueue(stopBrowser);
    },
  };
}

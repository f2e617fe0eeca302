import { getLaunchArguments } from './browser/arguments.ts';
import { ignoreIfGone } from './browser/connection.ts';
import { launchBrowser } from './browser/launch.ts';
import { openBlankWindow } from './browser/open-window.ts';
import { setPermissions, setSiteCookie } from './browser/site.ts';
import { createTrueZoom } from './browser/zoom.ts';
import { Emitter } from './emitter.ts';
import { createOverlay } from './overlay/overlay.ts';
import type { AppWindow, Desktop, DesktopEvents, DesktopOptions } from './types.ts';
import { createSerialQueue } from './waiting.ts';
import { attachWindow } from './window/app-window.ts';
import { getDisplays, place } from './window/displays.ts';
import { followDownloads } from './window/downloads.ts';

/** Opens no window: start it early, beside other work. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const running = await launchBrowser(options, (profileFolder) => getLaunchArguments({ ...options, profileFolder }));
  const { browser, processId, devtoolsAddress } = running;
  const events = new Emitter<DesktopEvents>();
  const windows = new Set<AppWindow>();
  const enqueueOpening = createSerialQueue();
  const setTrueZoom = createTrueZoom(running);
  let isStopping = false;

  async function stop(): Promise<void> {
    isStopping = true;
    await running.stop();
  }

  browser.on('detached', () => {
    if (!isStopping) events.emit('lost');
  });
  // A window that a page opens would have the site's cookie and none of our rules. Its address is reported instead.
  browser.on('Target.targetCreated', ({ targetInfo: { type, openerId, url, targetId } }) => {
    const isPopUp = type === 'page' && openerId && !url.startsWith('devtools:');
    if (isPopUp) void browser.send('Target.closeTarget', { targetId }).catch(ignoreIfGone);
  });

  /** The windows of a dying browser close too, but that browser no longer answers. */
  const isAlive = async () => Boolean(await browser.send('Browser.getVersion').catch(ignoreIfGone));

  /** The person may close a window as soon as they see it, which is no failure. */
  async function explainOpening(targetId: string, cause: unknown): Promise<unknown> {
    const isThere = await browser.send('Target.getTargetInfo', { targetId }).catch(ignoreIfGone);
    if (isThere || !(await isAlive())) return cause;
    return Object.assign(new Error('The window was closed while it opened', { cause }), { code: 'WINDOW_CLOSED' });
  }

  async function forget(window: AppWindow): Promise<void> {
    windows.delete(window);
    if ((await isAlive()) && !isStopping && windows.size === 0) events.emit('all-windows-closed');
  }

  await Promise.all([
    setPermissions(browser, options),
    followDownloads(browser, (end) => events.emit('download-ended', end)),
  ]);

  const desktop: Desktop = {
    on: (name, listener) => events.on(name, listener),
    devtoolsAddress,
    processId,
    hasCrashed: async () => !isStopping && !(await isAlive()) && (await running.exited) !== 0,
    getDisplays: () => getDisplays(browser),
    async createWindow(windowOptions) {
      const [bounds] = await Promise.all([place(browser, windowOptions.bounds), setSiteCookie(browser, options.site)]);
      const targetId = await enqueueOpening(() => openBlankWindow(running, options));
      const window = await attachWindow(
        { browser: running, desktop: options, setTrueZoom, targetId },
        { ...windowOptions, bounds },
      ).catch(async (error: unknown) => {
        throw await explainOpening(targetId, error);
      });
      windows.add(window);
      window.on('closed', () => void forget(window));
      return window;
    },
    createOverlay: (title, { width, height }) => createOverlay(desktop, options, title, { width, height }),
    stop,
  };
  return desktop;
}

import { EventEmitter } from 'node:events';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { bridge } from '../../../common/bridge/bridge.ts';
import { fieldsOf } from '../../../common/values.ts';
import type { AppWindow, Desktop } from '../../../runtime/index.ts';
import type { BackendState } from '../../backend/process/state.ts';
import { installMainBridgeAdapter } from '../../base/bridge/adapter.ts';
import { logFailure } from '../../base/log/failures.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';
import type { JsonStore } from '../../base/storage/json-store.ts';
import { attachWindowBoundsPersistence, resolveInitialBounds, resolveMinimumSize } from './bounds.ts';
import type { Browser } from './browser.ts';
import { attachCrashRecovery, createRendererRecoveryPolicy } from './crash-recovery.ts';
import { attachHostInterface } from './host-interface.ts';
import { streamLogToDevtools } from './log-stream.ts';
import { attachLoginWindowSizing } from './login-sizing.ts';
import { reportWindowEvents } from './page-events.ts';
import { createZoom } from './zoom.ts';

const BOUNDS_KEY = 'window.bounds';
/** A page may be busy with a large workbook. */
const STUCK_AFTER_MS = 15_000;

interface MainWindowOptions {
  browser: Browser;
  config: JsonStore;
  backend: BackendState;
  /** Completes, with the language to start in, when a page may be loaded. */
  prepareLoad(): Promise<string>;
  relaunch(): void;
}

export type MainWindow = ReturnType<typeof createMainWindow>;

/** The application's one window, made anew whenever it is wanted after it was closed. */
export function createMainWindow({ browser, config, backend, prepareLoad, relaunch }: MainWindowOptions) {
  /** "closed" is not sent for a window that comes back by itself. */
  const events = new EventEmitter<{ created: [window: AppWindow]; closed: [] }>();
  const { initMainAdapterWithWindow } = installMainBridgeAdapter(bridge);
  const zoom = createZoom(config);
  const recoveryFile = join(getPlatformFolder('userData'), 'renderer-recovery.json');
  const browserRecovery = createRendererRecoveryPolicy(recoveryFile);
  let opening: Promise<AppWindow> | undefined;
  let current: AppWindow | undefined;
  let isStopped = false;

  /** Resolves when the window's page has loaded, or has failed to. */
  async function open({ isHidden = false } = {}): Promise<AppWindow> {
    if (isStopped) throw new Error('The application is quitting');
    opening ??= createWindow(isHidden).catch((error: unknown) => {
      opening = undefined;
      throw error;
    });
    return opening;
  }

  async function createWindow(isHidden: boolean): Promise<AppWindow> {
    const [window, language] = await Promise.all([createEmptyWindow(isHidden), prepareLoad()]);
    const backendPort = Number(new URL(browser.site.origin).port);
    await attachHostInterface(window, backend, () => ({ backendPort, language, failure: backend.getFailure() }));
    await window.load('/').catch(logFailure('[Orvel Rure] loadURL failed:'));
    return window;
  }

  async function createEmptyWindow(isHidden: boolean): Promise<AppWindow> {
    console.info('[Orvel Rure] Creating main window...');
    const desktop = await browser.getDesktop();
    const saved = config.getSync(BOUNDS_KEY);
    const displays = await desktop.getDisplays();
    const window = await desktop.createWindow({
      title: installation.name,
      bounds: resolveInitialBounds(saved, displays),
      isMaximized: fieldsOf(saved).isMaximized === true,
      minimumSize: resolveMinimumSize(displays),
      backgroundColor: '#ffffff',
      isHidden,
    });
    console.info(`[Orvel Rure] Main window created (id=${window.id})`);
    adopt(window, desktop);
    await zoom.setupZoomForWindow(window);
    return window;
  }

  function adopt(window: AppWindow, desktop: Desktop): void {
    current = window;
    initMainAdapterWithWindow(window);
    reportWindowEvents(window);
    streamLogToDevtools(window);
    const isLoginSized = attachLoginWindowSizing(window, desktop);
    attachWindowBoundsPersistence(window, (bounds) => config.set(BOUNDS_KEY, bounds), isLoginSized);
    attachCrashRecovery(window, recoveryFile, relaunch);
    window.on('closed', () => {
      current = undefined;
      opening = undefined;
      void followClosing(desktop);
    });
    events.emit('created', window);
  }

  async function followClosing(desktop: Desktop): Promise<void> {
    if ((await desktop.hasCrashed()) && !isStopped) await reopen();
    // Somebody may have asked for a window in the meantime.
    if (!opening) events.emit('closed');
  }

  /** A browser that dies takes the window with it, but neither the backend nor the agents at work. */
  async function reopen(): Promise<void> {
    const action = browserRecovery.onCrash('crashed');
    console.error(`[Orvel Rure] The browser has died (next: ${action.kind})`);
    if (action.kind === 'relaunch') relaunch();
    if (action.kind !== 'reload') return;
    try {
      await delay(action.delayMs);
      await open();
    } catch (error) {
      console.error('[Orvel Rure] Failed to open the window again:', error);
      // While the system updates the browser, its program is missing for a moment.
      if (!isStopped) await reopen();
    }
  }

  /** Brings the window forward, from wherever it is. */
  async function show(): Promise<AppWindow> {
    const window = await open();
    await window.show();
    return window;
  }

  return {
    events,
    zoom,
    open,
    show,
    /** The window while there is one. */
    get: () => current,
    /** For who starts the application again, perhaps because its window hangs and does not even close. */
    async showWorking(): Promise<void> {
      const [wasStuck] = await Promise.all([current?.endIfStuck(STUCK_AFTER_MS), show()]);
      if (wasStuck) await show();
    },
    async stop(): Promise<void> {
      isStopped = true;
      await browser.stop();
    },
  };
}

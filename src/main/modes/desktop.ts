import { ipcBridge } from '../../common/api/ipc-bridge.ts';
import { type InstanceLock, type Lifecycle, registerUrlScheme } from '../../runtime/index.ts';
import { isE2ETestMode } from '../base/launch/flags.ts';
import { runWithTimeout } from '../base/launch/time-limit.ts';
import { logFailure } from '../base/log/failures.ts';
import { getLauncher, installation } from '../base/platform/installation.ts';
import { provideLocalAccount } from '../desktop/application/account.ts';
import { isForOneLaunch, provideApplication } from '../desktop/application/application.ts';
import { findDeepLink, parseDeepLinkUrl, URL_SCHEME } from '../desktop/application/deep-links.ts';
import { provideOpenDialog } from '../desktop/application/open-dialog.ts';
import { provideStartOnBoot, wasLaunchedAtLogin } from '../desktop/application/start-on-boot.ts';
import { provideThemeRelay } from '../desktop/application/theme.ts';
import { provideWindowControls } from '../desktop/application/window-controls.ts';
import { startGateway } from '../desktop/gateway/gateway.ts';
import type { OpenSite } from '../desktop/gateway/site.ts';
import { provideGpuStatus } from '../desktop/gpu/gpu.ts';
import type { GpuRecovery } from '../desktop/gpu/recovery.ts';
import { createInAppBrowser } from '../desktop/in-app-browser/in-app-browser.ts';
import { provideNotifications } from '../desktop/notifications/notifications.ts';
import { startPet } from '../desktop/pet/pet.ts';
import { createCloseToTray } from '../desktop/tray/close-to-tray.ts';
import type { Browser } from '../desktop/window/browser.ts';
import { createExitGuard } from '../desktop/window/exit-guard.ts';
import { createMainWindow, type MainWindow } from '../desktop/window/main-window.ts';
import { provideCanvas } from '../services/canvas/canvas.ts';
import { scheduleStartupLogReport } from '../services/reporting/log-report.ts';
import { provideSkills } from '../services/skills/skills.ts';
import { initUpdateBridge } from '../services/updates/bridge.ts';
import { initWebuiBridge } from '../services/webui/desktop-webui.ts';
import { startHost } from './start.ts';
import { publishTestRun } from './test-run.ts';

/** How long an empty window waits for the backend before it shows the starting view. */
const BACKEND_PATIENCE_MS = 2_000;

interface StartedBrowser {
  browserPaths: readonly string[];
  browser: Browser;
  gpu: GpuRecovery;
  opened: OpenSite;
}

/** Creates the other parts and joins them. */
export async function joinDesktop(
  { browserPaths, browser, gpu, opened }: StartedBrowser,
  lifecycle: Lifecycle,
  lock?: InstanceLock,
): Promise<void> {
  const { mark, storage, account, agentControl, backend, backendStart, ear, preferences, offerTools, cleanUpOnQuit } =
    await startHost(lifecycle);
  const config = storage.ProcessConfig;
  const backendWait = runWithTimeout(backendStart, BACKEND_PATIENCE_MS, backend.markSlow);
  const inAppBrowser = createInAppBrowser(browserPaths, account?.workspaces, () => exitGuard.guard());
  startGateway(opened, {
    pageFolder: installation.pageFolder,
    transport: account?.transport,
    getBackendPort: backend.getPort,
    backendSecret: backend.secret,
    ownSockets: inAppBrowser.sockets,
  });

  function restart(): void {
    lifecycle.relaunch({ without: isForOneLaunch });
    lifecycle.exit(0);
  }
  const prepareLoad = () => backendWait.then(preferences.readLanguage);
  const mainWindow = createMainWindow({ browser, config, backend, prepareLoad, relaunch: restart });
  const pet = startPet(config, browser.getDesktop, {
    ear,
    readLanguage: preferences.readLanguage,
    openChat: (id): void => closeToTray.openChat(id),
  });
  const exitGuard = createExitGuard(mainWindow.get, inAppBrowser.holdsWork);
  const closeToTray = createCloseToTray({
    mainWindow,
    preferences,
    ear,
    pet,
    holdClose: exitGuard.holdClose,
    restart: () => void exitGuard.leaveWhenAllowed(restart),
    quit: () => void exitGuard.leaveWhenAllowed(() => lifecycle.quit()),
  });

  provideApplication(lifecycle, mainWindow, storage);
  provideGpuStatus(gpu);
  provideStartOnBoot();
  provideThemeRelay();
  if (!account) provideLocalAccount();
  provideOpenDialog();
  provideSkills();
  inAppBrowser.provide(agentControl, () => mainWindow.get()?.id);
  provideWindowControls(mainWindow, closeToTray);
  provideNotifications(mainWindow, preferences);
  const updates = initUpdateBridge(lifecycle, backend, preferences.readLanguage);
  lifecycle.on('before-quit', () => {
    // The installer starts the new version itself, and must not find the old one running again.
    if (!updates.isInstalling()) lock?.leaveToNext();
  });
  const webui = initWebuiBridge(backend, !isE2ETestMode && !account, config, account?.startRemoteAccess);

  cleanUpOnQuit({
    'remove the tray': () => closeToTray.apply(false),
    'destroy the pet': pet.destroyPetWindow,
    'close the window': mainWindow.stop,
    'stop the canvas': provideCanvas(account?.workspaces),
    'stop the in-app browser': inAppBrowser.stop,
    'stop the front server': webui.stop,
  });
  mainWindow.events.on('created', (window) => scheduleStartupLogReport(window, storage.getSystemDir().logDir));
  mainWindow.events.on('closed', () => {
    // The end of the window ends us on macOS, too: the icon in the Dock is the browser's, and leads nowhere.
    if (!closeToTray.hasIcon()) lifecycle.quit();
  });

  const trayStart = backendWait.then(async () => {
    if (!isE2ETestMode && (await preferences.readCloseToTraySetting())) await closeToTray.apply(true);
  });
  await mainWindow.open({ isHidden: wasLaunchedAtLogin() && (await trayStart.then(closeToTray.hasIcon)) });
  mark('createWindow');
  updates.startChecking();
  pet.openSoon();
  // A browser that died has taken the pet along.
  mainWindow.events.on('created', pet.openSoon);
  const toolsOffer = backendWait.then(offerTools);

  deliverDeepLink(findDeepLink(process.argv));
  if (lock) answerSecondInstances(lock, mainWindow);
  // A test of the starting view needs its window before the backend is there.
  const awaited = process.env.KESTUI_E2E_SLOW_BACKEND === '1' ? backendWait : backendStart;
  if (isE2ETestMode) await Promise.all([awaited, toolsOffer]).then(() => publishTestRun(browser, backend));
}

/** A second start, by the person or by a link of our scheme, brings this window forward. */
function answerSecondInstances(lock: InstanceLock, mainWindow: MainWindow): void {
  lock.onSecondInstance(({ args, data }) => {
    mainWindow
      .showWorking()
      .then(() => deliverDeepLink(typeof data.deepLinkUrl === 'string' ? data.deepLinkUrl : findDeepLink(args)))
      .catch(logFailure('[Orvel Rure] Failed to show the main window:'));
  });
  if (process.env.ORVEL_REZU_UPDATE_TEST === '1') return;
  registerUrlScheme(URL_SCHEME, getLauncher()).catch(logFailure('[Orvel Rure] Failed to register the URL scheme:'));
}

function deliverDeepLink(url = ''): void {
  const payload = parseDeepLinkUrl(url);
  if (payload) ipcBridge.deepLink.received.emit(payload);
}

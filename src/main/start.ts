import { randomBytes } from 'node:crypto';
import { acquireInstanceLock, createLifecycle, type InstanceLock, type Lifecycle } from '../runtime/index.ts';
import { findDeepLink } from './deep-links/deep-links.ts';
import { startGateway } from './gateway/gateway.ts';
import { hasCommand, isE2ETestMode } from './launch/flags.ts';
import { applyLogLevel } from './log/console.ts';
import { surviveUncaughtErrors } from './log/failures.ts';
import { DesktopPlatformServices } from './platform/desktop-services.ts';
import { getPlatformFolder } from './platform/folders.ts';
import { installation } from './platform/installation.ts';
import { registerPlatformServices } from './platform/services.ts';
import { isMultiInstance } from './platform/user-data.ts';
import { locateBrowser, startBrowser } from './window/browser.ts';

/** The port in the address that windows see. What they store belongs to it, so it must never change. */
const WINDOW_PORT = 13399;

export async function runApplication(): Promise<void> {
  if (hasCommand('--version') || hasCommand('-v')) return console.log(installation.version);

  const lifecycle = createLifecycle();
  applyLogLevel();
  surviveUncaughtErrors();
  let isQuitting = false;
  lifecycle.on('before-quit', () => {
    isQuitting = true;
  });
  try {
    registerPlatformServices(DesktopPlatformServices());
    if (isE2ETestMode || isMultiInstance()) return await launch(lifecycle);

    const lock = await acquireInstanceLock(getPlatformFolder('userData'), { deepLinkUrl: findDeepLink(process.argv) });
    if (lock) return await launch(lifecycle, lock);
    console.warn('[Orvel Rure] Another instance is already running; current process will exit.');
    lifecycle.quit();
  } catch (error) {
    // A quit takes away what the start was still waiting for.
    if (isQuitting) return;
    console.error('[Orvel Rure] App initialization failed:', error);
    lifecycle.quit(1);
  }
}

/** The browser takes longest of all, so it is started before the rest of the host is even loaded. */
async function launch(lifecycle: Lifecycle, lock?: InstanceLock): Promise<void> {
  const located = locateBrowser();
  if ('obstacle' in located) {
    console.error(located.obstacle);
    return lifecycle.quit(1);
  }

  // Whoever shows the secret to the backend is the desktop user. It stays out of our environment, which others inherit.
  const backendLink = { secret: randomBytes(32).toString('hex'), getPort: () => 0 };
  const { site } = await startGateway({
    pageFolder: installation.pageFolder,
    virtualPort: WINDOW_PORT,
    getBackendPort: () => backendLink.getPort(),
    backendSecret: backendLink.secret,
  });
  const browser = startBrowser(located.path, site);

  const { handleAppReady } = await import('./application.ts');
  await handleAppReady({ lifecycle, lock, browser, backendLink });
}

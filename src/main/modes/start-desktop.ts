import { join } from 'node:path';
import type { InstanceLock, Lifecycle } from '../../runtime/index.ts';
import { openSite } from '../gateway/site.ts';
import { createGpuRecovery } from '../gpu/recovery.ts';
import { isCommercialWorkspace } from '../launch/flags.ts';
import { getPlatformFolder } from '../platform/folders.ts';
import { locateBrowser, startBrowser } from '../window/browser.ts';

/** The port in the address that windows see. What they store belongs to it, so it must never change. */
const WINDOW_PORT = 13399;
/** So that neither edition sees what the other's windows have stored. */
const ACCOUNT_WINDOW_PORT = 13398;

/** The browser takes the longest to start, so it is on its way before the other parts are even built or loaded. */
export async function runDesktop(
  lifecycle: Lifecycle,
  prepare: () => Promise<void>,
  lock?: InstanceLock,
): Promise<void> {
  const located = locateBrowser();
  if ('obstacle' in located) {
    console.error(located.obstacle);
    return lifecycle.quit(1);
  }
  const opened = await openSite(isCommercialWorkspace() ? ACCOUNT_WINDOW_PORT : WINDOW_PORT);
  const gpu = createGpuRecovery(join(getPlatformFolder('userData'), 'gpu-config.json'));
  const browser = startBrowser(located.path, opened.site, gpu);

  await prepare();
  const { joinDesktop } = await import('./desktop.ts');
  await joinDesktop({ browserPath: located.path, browser, gpu, opened }, lifecycle, lock);
}

import { join } from 'node:path';
import type { InstanceLock, Lifecycle } from '../../runtime/index.ts';
import { isCommercialWorkspace } from '../base/launch/flags.ts';
import { getPlatformFolder } from '../base/platform/folders.ts';
import { openSite } from '../desktop/gateway/site.ts';
import { createGpuRecovery } from '../desktop/gpu/recovery.ts';
import { locateBrowser, startBrowser } from '../desktop/window/browser.ts';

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
    await (await import('./start-failure.ts')).tellOnScreen({ key: 'startFailure.noBrowser' });
    return lifecycle.quit(1);
  }
  const opened = await openSite(isCommercialWorkspace() ? ACCOUNT_WINDOW_PORT : WINDOW_PORT);
  const gpu = createGpuRecovery(join(getPlatformFolder('userData'), 'gpu-config.json'));
  const browser = startBrowser(located.paths, opened.site, gpu);

  await prepare();
  const { joinDesktop } = await import('./desktop.ts');
  await joinDesktop({ browserPaths: located.paths, browser, gpu, opened }, lifecycle, lock);
}

import { join } from 'node:path';
import { FONT_SCALE_DEFAULT } from '../../../common/font-scale.ts';
import { type Desktop, findBrowsers, hasDisplay, type Site, startDesktop } from '../../../runtime/index.ts';
import { isE2ETestMode, isHiddenE2E } from '../../base/launch/flags.ts';
import { getPlatformFolder } from '../../base/platform/folders.ts';
import { installation } from '../../base/platform/installation.ts';
import type { GpuRecovery } from '../gpu/recovery.ts';

export type Browser = ReturnType<typeof startBrowser>;

/** The browser to run the windows in, or the sentence that tells the person why there can be no window. */
export function locateBrowser(): { paths: string[] } | { obstacle: string } {
  if (!isHiddenE2E && !hasDisplay()) {
    const command = installation.isPackaged ? installation.appId : 'npm start --';
    return {
      obstacle: `There is no display to open a window on: to use Orvel Rure from a browser, get a password with "${command} --resetpass" and then run "${command} --webui".`,
    };
  }
  const paths = findBrowsers({
    preferred: process.env.ORVEL_BROWSER,
    downloadFolder: installation.browserDownloadFolder,
  });
  return paths.length > 0
    ? { paths }
    : { obstacle: 'No browser was found: install Chrome, Chromium or Edge, or set ORVEL_BROWSER to its path.' };
}

/** Starts the browser at once, and again whenever it is wanted after it was lost or could not start. */
export function startBrowser(
  browserPaths: readonly string[],
  site: Site,
  gpu: Pick<GpuRecovery, 'applyGpuRecoveryFlags' | 'countCrash'>,
) {
  let running: Promise<Desktop> | undefined;

  function forget(): void {
    running = undefined;
  }

  function getDesktop(): Promise<Desktop> {
    if (running) return running;
    running = startDesktop({
      browserPaths,
      profileFolder: join(getPlatformFolder('userData'), 'browser'),
      appId: installation.appId,
      site,
      permissions: ['microphone', 'clipboard-read', 'clipboard-write', 'local-fonts'],
      defaultZoom: FONT_SCALE_DEFAULT,
      isHeadless: isHiddenE2E,
      exposesDevtools: isE2ETestMode,
      ...gpu.applyGpuRecoveryFlags(),
      onGpuProcessGone: gpu.countCrash,
    });
    running.then((desktop) => {
      desktop.on('lost', forget);
      desktop.on('download-ended', async (download) => {
        // The browser must not wait for all of this to load.
        const { ipcBridge } = await import('../../../common/api/ipc-bridge.ts');
        ipcBridge.application.downloadEnded.emit(download);
      });
    }, forget);
    return running;
  }

  void getDesktop();
  return { site, getDesktop, stop: async () => (await running)?.stop() };
}

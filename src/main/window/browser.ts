import { join } from 'node:path';
import { type Desktop, findBrowser, hasDisplay, type Site, startDesktop } from '../../runtime/index.ts';
import { isE2ETestMode, isHiddenE2E } from '../launch/flags.ts';
import { getPlatformFolder } from '../platform/folders.ts';
import { installation } from '../platform/installation.ts';
import { ZOOM } from './zoom.ts';

/** Starts the browser in which the windows run. */
export async function startBrowser(site: Site): Promise<Desktop> {
  if (!isHiddenE2E && !hasDisplay()) {
    throw new Error('There is no display to open a window on. Start Orvel Rure from a desktop session.');
  }
  const preferred = process.env.ORVEL_BROWSER;
  const browserPath = findBrowser({ preferred, downloadFolder: installation.browserDownloadFolder });
  if (!browserPath) {
    throw new Error('No browser was found. Install Chrome, Chromium or Edge, or set ORVEL_BROWSER to its path.');
  }
  return startDesktop({
    browserPath,
    profileFolder: join(getPlatformFolder('userData'), 'browser'),
    appId: installation.appId,
    site,
    permissions: ['microphone', 'clipboard-write', 'local-fonts'],
    defaultZoom: ZOOM.standard,
    isHeadless: isHiddenE2E,
    exposesDevtools: isE2ETestMode,
  });
}

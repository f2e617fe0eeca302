import { honourProxyVariables } from '../../src/common/proxy.ts';
import { installation } from '../../src/main/base/platform/installation.ts';
import { findBrowsers } from '../../src/runtime/find-browser.ts';
import { installWithApt } from './debian.ts';
import { fail } from './run.ts';

const DOWNLOAD_FOLDER = installation.browserDownloadFolder;
const DEBIAN_PACKAGES = ['chromium', 'fonts-liberation', 'fonts-noto-color-emoji'];

/** The path of a browser that can show our windows; one is installed when the machine has none. */
export async function ensureBrowser(): Promise<string> {
  const find = () => findBrowsers({ preferred: process.env.ORVEL_BROWSER, downloadFolder: DOWNLOAD_FOLDER })[0];
  const found = find();
  if (found) return found;
  if (process.env.ORVEL_BROWSER) fail(`ORVEL_BROWSER names "${process.env.ORVEL_BROWSER}", which is not a program.`);

  for (const install of [() => installWithApt(DEBIAN_PACKAGES), download]) {
    await install();
    const installed = find();
    if (installed) return installed;
  }
  return fail('No browser could be installed: install Chrome, Chromium or Edge, and run this command again.');
}

async function download(): Promise<void> {
  console.log('Downloading Chrome…');
  const { Browser, detectBrowserPlatform, install, resolveBuildId } = await import('@puppeteer/browsers');
  const platform = detectBrowserPlatform();
  if (!platform) return;
  honourProxyVariables(process);
  try {
    const buildId = await resolveBuildId(Browser.CHROME, platform, 'stable');
    await install({ browser: Browser.CHROME, buildId, platform, cacheDir: DOWNLOAD_FOLDER });
  } catch (error) {
    console.error(`The download failed: ${error}`);
  }
}

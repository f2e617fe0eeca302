import { existsSync } from 'node:fs';
import { installation } from '../../src/main/platform/installation.ts';
import { findBrowser } from '../../src/runtime/find-browser.ts';
import { fail, run } from './run.ts';

const DOWNLOAD_FOLDER = installation.browserDownloadFolder;

/** The path of a browser that can show our windows; one is installed when the machine has none. */
export async function ensureBrowser(): Promise<string> {
  const find = () => findBrowser({ preferred: process.env.ORVEL_BROWSER, downloadFolder: DOWNLOAD_FOLDER });
  const found = find();
  if (found) return found;
  if (process.env.ORVEL_BROWSER) fail(`ORVEL_BROWSER names "${process.env.ORVEL_BROWSER}", which is not a program.`);

  for (const install of [installWithApt, download]) {
    await install();
    const installed = find();
    if (installed) return installed;
  }
  return fail('No browser could be installed: install Chrome, Chromium or Edge, and run this command again.');
}

async function installWithApt(): Promise<void> {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return;
  console.log('Installing Chromium…');
  await run('apt-get', ['update', '-qq']);
  await run(
    'apt-get',
    ['install', '-qq', '--no-install-recommends', 'chromium', 'fonts-liberation', 'fonts-noto-color-emoji'],
    {
      DEBIAN_FRONTEND: 'noninteractive',
    },
  );
}

async function download(): Promise<void> {
  console.log('Downloading Chrome…');
  const { Browser, detectBrowserPlatform, install, resolveBuildId } = await import('@puppeteer/browsers');
  const platform = detectBrowserPlatform();
  if (!platform) return;
  try {
    const buildId = await resolveBuildId(Browser.CHROME, platform, 'stable');
    await install({ browser: Browser.CHROME, buildId, platform, cacheDir: DOWNLOAD_FOLDER });
  } catch (error) {
    console.error(`The download failed: ${error}`);
  }
}

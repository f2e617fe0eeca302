import { spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempDisposableSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { honourProxyVariables } from '../../src/common/proxy.ts';
import { errorMessage } from '../../src/common/values.ts';
import { addSystemCertificates } from '../../src/main/base/platform/certificates.ts';
import { installation } from '../../src/main/base/platform/installation.ts';
import { getViewArguments } from '../../src/runtime/browser/arguments.ts';
import { launchBrowser } from '../../src/runtime/browser/launch.ts';
import { findBrowsers } from '../../src/runtime/find-browser.ts';
import { installWithApt } from './debian.ts';
import { fail } from './run.ts';

const DOWNLOAD_FOLDER = installation.browserDownloadFolder;
/** One folder a version. Its time is that of the last look for a newer one. */
const VERSIONS_FOLDER = join(DOWNLOAD_FOLDER, 'chrome');
/** Nobody else renews a downloaded browser, and it shows foreign pages. Chrome has a new version every four weeks. */
const RENEWAL_MS = 28 * 24 * 60 * 60 * 1000;
/** Some networks drop what they forbid without a word. A slow one may pause, and the download would begin anew. */
const SILENCE_MS = 60_000;
/** On a Mac with a browser of the person's each start tries the download, and can do without. */
const SHORT_SILENCE_MS = 10_000;
const DEBIAN_PACKAGES = ['chromium', 'fonts-liberation', 'fonts-noto-color-emoji'];

/** The path of a browser that can show our windows; one is installed when the machine has none. */
export async function ensureBrowser(): Promise<string> {
  const found = await findBrowser();
  if (found?.startsWith(DOWNLOAD_FOLDER)) {
    const isOld = Date.now() - statSync(VERSIONS_FOLDER).mtimeMs > RENEWAL_MS;
    // The next start takes the new one, or tries again.
    if (isOld && broken.size === 0) fetchChrome({ used: found }).catch(() => {});
    return found;
  }
  if (found && process.platform === 'darwin' && !process.env.ORVEL_BROWSER) {
    // On a Mac the person's own browser is the last resort: `findBrowsers` says why.
    await download(SHORT_SILENCE_MS);
    return (await findBrowser()) ?? found;
  }
  if (found) return found;
  if (process.env.ORVEL_BROWSER) fail(`ORVEL_BROWSER names "${process.env.ORVEL_BROWSER}", which is not a program.`);

  for (const install of [() => installWithApt(DEBIAN_PACKAGES), download]) {
    await install();
    const installed = await findBrowser();
    if (installed) return installed;
  }
  return fail('No browser could be installed: install Chrome, Chromium or Edge, and run this command again.');
}

async function findBrowser(): Promise<string | undefined> {
  for (const path of findBrowsers({ preferred: process.env.ORVEL_BROWSER, downloadFolder: DOWNLOAD_FOLDER })) {
    if (!path.startsWith(DOWNLOAD_FOLDER) || (await canStart(path))) return path;
  }
  return undefined;
}

/** Downloads that did not start. */
const broken = new Set<string>();

/** A browser that no package manager has installed may lack libraries or rights. Once it has started, it is trusted. */
async function canStart(path: string): Promise<boolean> {
  if (broken.has(path)) return false;
  const stamp = `${path}.started`;
  if (existsSync(stamp)) return true;
  using profile = mkdtempDisposableSync(join(tmpdir(), 'orvel-browser-'));
  try {
    const options = { browserPaths: [path], profileFolder: profile.path };
    const browser = await launchBrowser(options, (profileFolder) => getViewArguments({ profileFolder }));
    await browser.stop();
    writeFileSync(stamp, '');
    return true;
  } catch (error) {
    console.error(`The downloaded Chrome can't be used. ${errorMessage(error)}`);
    broken.add(path);
    return false;
  }
}

async function download(silenceMs = SILENCE_MS): Promise<void> {
  if (!allowsSandbox()) {
    fail(
      'Install Google Chrome, Chromium or Edge, and run this command again. A downloaded one would not start: this ' +
        'system keeps programs that were not installed from making a sandbox.',
    );
  }
  // Another download would lack the same libraries or rights.
  if (broken.size > 0) return;
  console.log('Downloading Chrome…');
  const silence = Promise.withResolvers<never>();
  const timer = setTimeout(() => silence.reject(new Error('the network does not answer')), silenceMs);
  const downloadProgressCallback = (loaded: number, size: number) =>
    loaded < size ? timer.refresh() : clearTimeout(timer);
  try {
    await Promise.race([fetchChrome({ downloadProgressCallback }), silence.promise]);
  } catch (error) {
    console.error(`The download failed: ${error}`);
  }
}

interface ChromeDownload {
  /** The program of the version that may be running. */
  used?: string;
  downloadProgressCallback?(loaded: number, size: number): void;
}

/** Brings the newest one, and takes away what is neither that nor in use. */
async function fetchChrome({ used = '', ...progress }: ChromeDownload): Promise<void> {
  const { Browser, detectBrowserPlatform, install, resolveBuildId } = await import('@puppeteer/browsers');
  const platform = detectBrowserPlatform();
  if (!platform) return;
  honourProxyVariables(process);
  addSystemCertificates();
  const buildId = await resolveBuildId(Browser.CHROME, platform, 'stable');
  const version = `${platform}-${buildId}`;
  const target = join(VERSIONS_FOLDER, version);
  // Where none is in use, somebody has thrown the program away, and its folder may be left.
  if (!used || !existsSync(target)) {
    // So that a download which is cut short is never taken for a browser.
    const unfinished = `${DOWNLOAD_FOLDER}.part`;
    rmSync(unfinished, { recursive: true, force: true });
    await install({ browser: Browser.CHROME, buildId, platform, cacheDir: unfinished, ...progress });
    mkdirSync(VERSIONS_FOLDER, { recursive: true });
    rmSync(target, { recursive: true, force: true });
    renameSync(join(unfinished, 'chrome', version), target);
    for (const name of readdirSync(VERSIONS_FOLDER)) {
      const folder = join(VERSIONS_FOLDER, name);
      if (name !== version && !used.startsWith(folder)) rmSync(folder, { recursive: true, force: true });
    }
  }
  utimesSync(VERSIONS_FOLDER, new Date(), new Date());
}

/** Asks with a program that every Linux has. As root, browsers run without a sandbox. */
function allowsSandbox(): boolean {
  if (process.platform !== 'linux' || process.getuid?.() === 0) return true;
  const { error, status } = spawnSync('unshare', ['--map-root-user', 'true'], { stdio: 'ignore' });
  return error !== undefined || status === 0;
}

/*
 * Finds the latest release, chooses the installer that fits this machine and keeps it in a cache
 * folder. `download` chooses first, then fills the cache in a queue, and returns the installer
 * once the file is there. Emptying the cache goes through the same queue, so the folder is not
 * cleared under a running download. `isCached` can also be called from outside the queue and
 * judges the file as it finds it.
 */
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { extname, join } from 'node:path';
import type { AutoUpdateProgress } from '../../../common/records/update.ts';
import { createSerialQueue } from '../../../common/serial-queue.ts';
import type { UpdateChannel } from './channel.ts';
import { attemptDownload, digestFile } from './download.ts';
import { isUrlWithinUpdateFeed, resolveUpdateAssetUrl } from './feed.ts';
import { fetchCdnManifest, type Manifest, resolveLatestVersionUrl } from './manifest.ts';
import { sanitizeFileName } from './manual-downloads.ts';
import { scoreAsset } from './release.ts';

/** A release's installer for this installation, and its place in the cache. */
export interface PendingInstaller {
  url: string;
  path: string;
  sha512: string;
  size: number | undefined;
}

export type UpdateClient = ReturnType<typeof createUpdateClient>;

/** Fetches for the automatic path. Its cache holds one installer, of the type that `extension` names. */
export function createUpdateClient(feed: UpdateChannel, cacheFolder: string, extension: string) {
  const channel = { ...feed, outsideFeedMessage: 'Update request is outside the configured Orvel Rure feed' };
  const { feedUrl, t } = channel;
  /** A cancelled download may still be closing its file when the next is started. */
  const takeTurn = createSerialQueue();

  function getLatestVersion(): Promise<Manifest> {
    console.info('[auto-update] Checking latest version from URL:', resolveLatestVersionUrl(channel));
    return fetchCdnManifest(channel);
  }

  /** Nothing when the release has no installer that fits and can be verified. */
  function chooseInstaller({ version, files }: Manifest): PendingInstaller | undefined {
    const resolved = files.map((file) => ({ ...file, url: resolveUpdateAssetUrl(file.url.trim(), feedUrl) }));
    // One file outside the feed rejects the whole release, even if it is meant for another
    // platform.
    if (!resolved.every(({ url }) => isUrlWithinUpdateFeed(url, feedUrl))) {
      throw new Error('Update asset is outside the configured Orvel Rure feed');
    }
    console.info('[auto-update] Update download URL(s) resolved:', { version, files: resolved.map(({ url }) => url) });

    // The first match in the manifest's order is taken; the score serves here just to rule out
    // other processors. A fitting file without a checksum is passed over and the search goes on.
    for (const { url, sha512, size } of resolved) {
      // Decoding comes before the clean-up, so a separator written as `%2F` is seen and cut off
      // together with what precedes it.
      const name = sanitizeFileName(decodeURIComponent(new URL(url).pathname));
      const fits = extname(name).toLowerCase() === extension.toLowerCase() && scoreAsset(name) >= 0;
      if (fits && sha512) return { url, path: join(cacheFolder, name), sha512, size };
    }
    return undefined;
  }

  /** Reads the whole file each time: anything may have happened to it since. */
  async function isCached({ path, sha512 }: PendingInstaller): Promise<boolean> {
    return existsSync(path) && (await digestFile(path)) === sha512;
  }

  async function fill(
    installer: PendingInstaller,
    signal: AbortSignal,
    report: (progress: AutoUpdateProgress) => void,
  ) {
    // A file that is already complete ends the work here, without any progress report.
    if (await isCached(installer)) return;
    const { url, path: target, sha512, size = 0 } = installer;
    // Removes installers of other releases, and a file at the target itself whose checksum did not
    // match. The partial file of this target is spared for the attempt below.
    await empty(`${target}.part`);
    const result = await attemptDownload(channel, {
      url,
      target,
      sha512,
      signal,
      // The manifest's size steps in when the transfer does not know its total. Without either,
      // the total is reported as 0.
      onProgress: (_status, { bytesPerSecond, percent = 0, receivedBytes, totalBytes = size }) =>
        report({ bytesPerSecond, percent, transferred: receivedBytes, total: totalBytes }),
    });
    // Whoever calls `download` gets a rejection, not a result to look into.
    if (!result.ok) throw result.error;
  }

  async function empty(keptPath?: string): Promise<void> {
    // The folder may not exist yet, and then there is nothing to remove.
    const paths = existsSync(cacheFolder) ? (await readdir(cacheFolder)).map((name) => join(cacheFolder, name)) : [];
    await Promise.all(
      paths.filter((path) => path !== keptPath).map((path) => rm(path, { recursive: true, force: true })),
    );
  }

  async function download(release: Manifest, signal: AbortSignal, report: (progress: AutoUpdateProgress) => void) {
    const installer = chooseInstaller(release);
    // This fails before the queue is entered, so a release without a fitting installer leaves the
    // cache as it was.
    if (!installer) throw new Error(t('update.noCompatibleAsset'));
    await takeTurn(() => fill(installer, signal, report));
    return installer;
  }

  return { getLatestVersion, chooseInstaller, isCached, download, emptyCache: () => takeTurn(empty) };
}

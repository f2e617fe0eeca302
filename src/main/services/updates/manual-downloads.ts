/*
 * Downloads installers in the background for someone who will run them by hand, and reports how
 * each one fares through `emitProgress`. `start` checks the request, settles the file name and
 * returns at once, while `runAfter` does the transfer and reports the outcome. Two maps carry the
 * state: `downloads` holds what is running, by request, and `writers` holds the last task of each
 * target path. `cancel` takes a download out of the first map but leaves its task in the second,
 * so a restart onto the same path waits until the old task has ended.
 */
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join, parse } from 'node:path';
import { APP_DISPLAY_NAME } from '../../../common/backend-client/brand.ts';
import type { ManualDownloadProgress, ManualDownloadRequest } from '../../../common/records/update.ts';
import { errorMessage } from '../../../common/values.ts';
import { assertAllowedUrl, type UpdateChannel } from './channel.ts';
import { type AttemptResult, attemptDownload } from './download.ts';

const MAX_NUMBERED_COPIES = 999;

interface Download {
  downloadId: string;
  file_path: string;
  url: string;
  fallbackUrl: string | undefined;
  sha512: string;
  controller: AbortController;
}

/** Installers that the person will run by hand. They are downloaded in the background, into `folder`. */
export function createManualDownloads(
  channel: UpdateChannel,
  folder: string,
  emitProgress: (progress: ManualDownloadProgress) => void,
) {
  const { t } = channel;
  /** By what was asked for: the same request joins the download that runs. */
  const downloads = new Map<string, Download>();
  /** The last task of each target. A cancelled one may still be closing its file when the next is started. */
  const writers = new Map<string, Promise<void>>();

  function start(request: ManualDownloadRequest): { downloadId: string; file_path: string } {
    if (!request.url) throw new Error(t('update.errors.missingUrl'));
    const { href: url, pathname } = assertAllowedUrl(channel, request.url);
    const fallbackUrl = request.fallbackUrl ? assertAllowedUrl(channel, request.fallbackUrl).href : undefined;
    const { sha512 } = request;
    if (!sha512) throw new Error(t('update.errors.downloadIntegrity'));

    const name = sanitizeFileName(request.file_name || pathname);
    const key = [url, fallbackUrl, name].join('\n');
    const running = downloads.get(key);
    if (running) return { downloadId: running.downloadId, file_path: running.file_path };

    const downloadId = request.downloadId || randomUUID();
    // The disk alone does not show these names: a running download may not have created its target
    // yet.
    const targets = [...downloads.values()].map((other) => other.file_path);
    const file_path = ensureUniquePath(join(folder, name), targets);
    const download = { downloadId, file_path, url, fallbackUrl, sha512, controller: new AbortController() };
    downloads.set(key, download);
    // Both maps are filled before `start` returns, so an identical request that follows finds this
    // download and joins it.
    writers.set(file_path, runAfter(writers.get(file_path), key, download));
    return { downloadId, file_path };
  }

  async function runAfter(previous: Promise<void> | undefined, key: string, download: Download): Promise<void> {
    await previous;
    const result = await attemptWithFallback(download);
    // The cancel has said all there is to say.
    if (download.controller.signal.aborted) return;
    // A cancelled run has returned by now. Its key may already belong to a newer download of the
    // same request, which a delete would drop from the map.
    downloads.delete(key);

    const { downloadId, file_path } = download;
    const { receivedBytes, totalBytes, percent } = result;
    const counts = { downloadId, receivedBytes, totalBytes };
    if (result.ok) return emitProgress({ ...counts, status: 'completed', percent, file_path });
    // `isAbort` goes by the message text, so an error that says "aborted" is reported as cancelled
    // even when `cancel` was not called.
    const status = isAbort(result.error) ? 'cancelled' : 'error';
    emitProgress({ ...counts, status, error: errorMessage(result.error) });
  }

  async function attemptWithFallback(download: Download): Promise<AttemptResult> {
    const { url, fallbackUrl, controller } = download;
    const result = await attempt(download, url);
    // After an abort, the fallback would start again what was just stopped.
    if (result.ok || controller.signal.aborted || isAbort(result.error)) return result;
    if (!fallbackUrl || fallbackUrl === url) return result;
    const reason = errorMessage(result.error);
    console.warn(`[update-download] Primary download failed (${reason}). Retrying with fallback URL.`);
    return attempt(download, fallbackUrl);
  }

  function attempt({ downloadId, file_path, sha512, controller: { signal } }: Download, url: string) {
    console.info('[update-download] Downloading from URL:', url);
    return attemptDownload(channel, {
      url,
      target: file_path,
      sha512,
      signal,
      onProgress(status, transfer) {
        // Progress that arrives after the abort is dropped, or it would follow the "cancelled"
        // that `cancel` has sent.
        if (!signal.aborted) emitProgress({ downloadId, status, ...transfer });
      },
    });
  }

  /** The partial file stays, for the next try. */
  function cancel(downloadId: string | undefined): void {
    if (!downloadId) throw new Error(t('update.errors.missingDownloadId'));
    // The loop goes on after a match, since callers may bring their own ids and two downloads can
    // share one. An unknown id does nothing.
    for (const [key, download] of downloads) {
      if (download.downloadId !== downloadId) continue;
      // Once the key is gone, the same request can be started afresh instead of joining the
      // download that is being stopped.
      downloads.delete(key);
      download.controller.abort();
      emitProgress({ downloadId, status: 'cancelled', receivedBytes: 0, file_path: download.file_path });
    }
  }

  return { start, cancel };
}

/** A name that cannot lead out of its folder. */
export function sanitizeFileName(path: string): string {
  // Both kinds of separator count on every platform, so `..\..\setup.exe` becomes `setup.exe`.
  const name = path.split(/[\\/]/).at(-1)?.trim() ?? '';
  // An empty name, or one of dots alone such as `..`, would stand for a folder, so a name with the
  // time in it replaces it.
  return /^\.*$/.test(name) ? `${APP_DISPLAY_NAME}-update-${Date.now()}` : name;
}

/**
 * Tries the plain name first, then `App (1).exe` up to `App (999).exe`, and takes the first that
 * is neither on disk nor in `taken`. When all 1000 are in use, the time in milliseconds goes into
 * the name instead of a number.
 */
function ensureUniquePath(target: string, taken: string[]): string {
  const { dir, name, ext } = parse(target);
  for (let copy = 0; copy <= MAX_NUMBERED_COPIES; copy += 1) {
    const path = copy === 0 ? target : join(dir, `${name} (${copy})${ext}`);
    if (!existsSync(path) && !taken.includes(path)) return path;
  }
  return join(dir, `${name}-${Date.now()}${ext}`);
}

function isAbort(error: unknown): boolean {
  return /aborted/i.test(errorMessage(error));
}

import { createHash } from 'node:crypto';
import { createReadStream, renameSync, statSync } from 'node:fs';
import { mkdir, open, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { hasErrorCode } from '../../../common/values.ts';
import { explainFailure, fetchWithAllowlistedRedirects, type UpdateChannel } from './channel.ts';

const PROGRESS_INTERVAL_MS = 250;
/** A line that has gone, as at a change of networks, is often neither closed nor refused. */
const SILENCE_LIMIT_MS = 30_000;

export interface Transfer {
  receivedBytes: number;
  totalBytes?: number;
  percent?: number;
  bytesPerSecond: number;
}

export interface DownloadRequest {
  url: string;
  target: string;
  sha512: string;
  signal: AbortSignal;
  onProgress(status: 'starting' | 'downloading', transfer: Transfer): void;
}

export type AttemptResult = Transfer & ({ ok: true } | { ok: false; error: unknown });

/**
 * Downloads into "<target>.part", going on where an earlier attempt stopped. The file takes its name only when its
 * digest is right. Never rejects. The caller sees to it that a target has one attempt at a time.
 */
export async function attemptDownload(channel: UpdateChannel, request: DownloadRequest): Promise<AttemptResult> {
  const { url, target, sha512, signal, onProgress } = request;
  const partial = `${target}.part`;
  const startedAt = performance.now();
  let receivedBytes = 0;
  /** How many of the bytes an earlier attempt has fetched. */
  let resumedBytes = 0;
  let totalBytes: number | undefined;

  const silence = new AbortController();
  const giveUp = () => silence.abort(new Error(channel.t('login.errors.networkError')));
  using limit = setTimeout(giveUp, SILENCE_LIMIT_MS);
  const lineSignal = AbortSignal.any([signal, silence.signal]);

  function measure(): Transfer {
    const bytesPerSecond = (receivedBytes - resumedBytes) / Math.max((performance.now() - startedAt) / 1000, 0.001);
    if (!totalBytes) return { receivedBytes, bytesPerSecond };
    return { receivedBytes, totalBytes, percent: Math.min(100, (receivedBytes / totalBytes) * 100), bytesPerSecond };
  }

  async function discard(): Promise<Error> {
    await rm(partial, { force: true });
    return new Error(channel.t('update.errors.downloadIntegrity'));
  }

  async function ask(): Promise<Response> {
    const response = await fetchWithAllowlistedRedirects(channel, url, lineSignal, receivedBytes);
    if (response.status !== 416 || receivedBytes === 0) return response;
    await response.body?.cancel();
    await rm(partial, { force: true });
    receivedBytes = resumedBytes = 0;
    return ask();
  }

  async function receive({ ok, status, headers, body }: Response): Promise<void> {
    if (!ok) throw new Error(channel.t('update.errors.downloadFailed', { status }));
    const isResuming = receivedBytes > 0 && status === 206;
    if (isResuming) {
      totalBytes = readResumedTotal(headers.get('content-range'), receivedBytes);
      if (totalBytes === undefined) throw await discard();
    } else {
      receivedBytes = resumedBytes = 0;
      totalBytes = Number(headers.get('content-length')) || undefined;
    }
    if (!body) throw new Error(channel.t('update.errors.downloadNoBody'));

    await using file = await open(partial, isResuming ? 'a' : 'w');
    using _reports = setInterval(() => onProgress('downloading', measure()), PROGRESS_INTERVAL_MS);
    for await (const chunk of body) {
      await file.writeFile(chunk);
      receivedBytes += chunk.length;
      limit.refresh();
    }
    await file.sync();
  }

  try {
    signal.throwIfAborted();
    await mkdir(dirname(target), { recursive: true });
    receivedBytes = resumedBytes = statSync(partial, { throwIfNoEntry: false })?.size ?? 0;
    onProgress('starting', measure());
    const response = await ask();
    // An answer that was not read keeps its connection.
    await receive(response).finally(() => response.bodyUsed || response.body?.cancel());
    if (receivedBytes !== (totalBytes ?? receivedBytes) || (await digestFile(partial)) !== sha512)
      throw await discard();
    // In one step, so that a download is either cancelled or complete.
    signal.throwIfAborted();
    renameSync(partial, target);
    return { ok: true, ...measure() };
  } catch (error) {
    // On a full disk nothing else can be saved either, so the partial file gives way.
    if (hasErrorCode(error, 'ENOSPC', 'EDQUOT')) await rm(partial, { force: true });
    return { ok: false, error: explainFailure(channel, error), ...measure() };
  }
}

/** SHA-512 in base64, as manifests give it. */
export async function digestFile(path: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path, { highWaterMark: 1024 * 1024 })) hash.update(chunk);
  return hash.digest('base64');
}

function readResumedTotal(contentRange: string | null, offset: number): number | undefined {
  const [, first, last, total] = /^bytes (\d+)-(\d+)\/(\d+)$/.exec(contentRange ?? '') ?? [];
  return Number(first) === offset && Number(last) < Number(total) ? Number(total) : undefined;
}

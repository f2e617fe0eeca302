/*
 * Fetches the release manifest that fits this platform and turns its YAML into a checked
 * `Manifest`. `fetchCdnManifest` builds the address, reads a body of limited size and passes the
 * text to `parseCdnManifest`. The parser answers unusable text with undefined; the fetch turns
 * that, a bad status or a broken connection into an error in the person's language.
 */
import { parseDocument } from 'yaml';
import type { UpdateOffer } from '../../../common/records/update.ts';
import { isRecord, withoutAbsent } from '../../../common/values.ts';
import { readBody } from '../../base/http/server.ts';
import { explainFailure, fetchWithAllowlistedRedirects, type UpdateChannel } from './channel.ts';

const CDN_MANIFEST_TIMEOUT_MS = 15_000;
/** More than the notes of any release need. */
const MAX_MANIFEST_BYTES = 512 * 1024;

export interface Target {
  platform: string;
  arch: string;
}

export interface ManifestFile {
  url: string;
  size?: number;
  sha512?: string;
}

export interface Manifest extends UpdateOffer {
  files: ManifestFile[];
}

/**
 * `process` has both fields, so it serves as the default. Whatever is neither Windows nor macOS
 * gets a Linux name: linux with x64 gives `latest-linux.yml`.
 */
export function resolveCdnChannelFile({ platform, arch }: Target = process): string {
  const isArm = arch === 'arm64';
  if (platform === 'win32') return isArm ? 'latest-win-arm64.yml' : 'latest.yml';
  if (platform === 'darwin') return isArm ? 'latest-arm64-mac.yml' : 'latest-mac.yml';
  return isArm ? 'latest-linux-arm64.yml' : 'latest-linux.yml';
}

export function resolveLatestVersionUrl({ feedUrl }: UpdateChannel): string {
  return `${feedUrl}/${resolveCdnChannelFile()}`;
}

export async function fetchCdnManifest(channel: UpdateChannel, timeoutMs = CDN_MANIFEST_TIMEOUT_MS): Promise<Manifest> {
  const { t } = channel;
  // One signal spans all redirects and the reading of the body, so the limit is for the whole
  // fetch, not for each hop.
  const signal = AbortSignal.timeout(timeoutMs);
  try {
    const response = await fetchWithAllowlistedRedirects(channel, resolveLatestVersionUrl(channel), signal);
    if (!response.ok) {
      await response.body?.cancel();
      throw new Error(t('update.errors.cdnManifestFailed', { status: response.status }));
    }
    const bytes = await readBody(response.body, MAX_MANIFEST_BYTES);
    const manifest = bytes && parseCdnManifest(bytes.toString());
    if (!manifest) throw new Error(t('update.errors.cdnManifestInvalid'));
    return manifest;
  } catch (error) {
    // The signal is asked, not the error, because an abort can surface in different forms
    // depending on the step it interrupts.
    throw signal.aborted
      ? new Error(t('update.errors.cdnManifestTimeout'), { cause: error })
      : explainFailure(channel, error);
  }
}

export function parseCdnManifest(text: string): Manifest | undefined {
  const root = readYaml(text);
  // YAML reads `2.3.0` as text but an unquoted `2.3` as a number, which is refused here.
  if (!isRecord(root) || typeof root.version !== 'string' || !Array.isArray(root.files)) return undefined;
  // A bad entry costs only itself, and a bad `size` or `sha512` only that field: `[{url: 7}, {url:
  // a.exe, size: big}]` leaves one file without a size.
  const files = root.files.filter(isRecord).flatMap(({ url, size, sha512 }) => {
    if (typeof url !== 'string') return [];
    return withoutAbsent({ url, size: typeof size === 'number' ? size : undefined, sha512: ifText(sha512) });
  });
  if (files.length === 0) return undefined;
  const { version, releaseDate, releaseNotes } = root;
  return withoutAbsent({ version, files, releaseDate: ifText(releaseDate), releaseNotes: ifText(releaseNotes) });
}

function readYaml(text: string): unknown {
  try {
    const document = parseDocument(text);
    // The parser collects syntax errors in the document instead of throwing them, so they must be
    // looked at before the conversion.
    return document.errors.length > 0 ? undefined : document.toJS();
  } catch {
    // Aliases that lead nowhere, or multiply without end, show only when they are resolved.
    return undefined;
  }
}

function ifText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

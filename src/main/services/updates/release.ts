/*
 * Turns the feed's manifest into a release that a person can download by hand, and decides whether
 * to offer it. `checkRelease` fetches the manifest, `mapCdnManifestToRelease` resolves its files
 * to assets, and `scoreAsset` ranks those by platform, processor and file type, going by the name
 * alone. A file without a checksum can be listed but is not recommended. The scoring looks at the
 * running process unless it is given another target.
 */
import { basename, extname } from 'node:path';
import type { ManualUpdateRelease, ReleaseAsset, UpdateCheck } from '../../../common/records/update.ts';
import { withoutAbsent } from '../../../common/values.ts';
import { coerceVersion, isNewerVersion, isPrerelease, parseVersion } from '../../../common/versions.ts';
import type { UpdateChannel } from './channel.ts';
import { resolveUpdateAssetUrl } from './feed.ts';
import { fetchCdnManifest, type Manifest, resolveLatestVersionUrl, type Target } from './manifest.ts';

type Arch = 'arm64' | 'ia32' | 'x64';

const ALLOWED_ASSET_EXTS = ['.exe', '.msi', '.dmg', '.zip', '.deb', '.rpm'];

const ARCH_HINTS: Record<Arch, string[]> = {
  arm64: ['arm64', 'aarch64'],
  ia32: ['ia32', 'x86', 'x32', '32bit'],
  x64: ['x64', 'x86_64', 'amd64'],
};

/** Who runs a prerelease gets the next one. Anybody else has to ask for them. */
export function isWantedRelease(version: string, currentVersion: string, allowsPrerelease: boolean): boolean {
  // This does not say which version is newer; `checkRelease` asks that separately. With
  // 2.4.0-beta.1 running, 2.4.0-beta.2 is wanted even when prereleases are not allowed.
  return allowsPrerelease || !isPrerelease(version) || isPrerelease(currentVersion);
}

/** The manual path's check. */
export async function checkRelease(
  channel: UpdateChannel,
  currentVersion: string,
  allowsPrerelease: boolean,
): Promise<UpdateCheck> {
  const url = resolveLatestVersionUrl(channel);
  console.info('[manual-update] Checking CDN manifest:', url);
  const manifest = await fetchCdnManifest(channel);
  console.info('[manual-update] CDN manifest resolved:', {
    url,
    version: manifest.version,
    files: manifest.files.length,
  });

  const latest = mapCdnManifestToRelease(manifest, channel.feedUrl);
  const current = coerceVersion(currentVersion);
  // A version that cannot be read, on either side, means no offer and no `latest`.
  if (!latest || !current) return { currentVersion, updateAvailable: false };
  const isWanted = isWantedRelease(latest.version, currentVersion, allowsPrerelease);
  // `latest` is returned even when nothing is offered, so a caller can still name it.
  return { currentVersion, updateAvailable: isWanted && isNewerVersion(latest.version, current), latest };
}

export function mapCdnManifestToRelease(manifest: Manifest, feedUrl: string): ManualUpdateRelease | undefined {
  const version = parseVersion(manifest.version);
  if (!version) return undefined;
  // The assets keep the manifest's order, which later decides between equal scores.
  const assets = manifest.files
    .map(({ url, size = 0, sha512 }) =>
      withoutAbsent({ name: basename(url.trim()), url: resolveUpdateAssetUrl(url.trim(), feedUrl), size, sha512 }),
    )
    .filter(({ name }) => ALLOWED_ASSET_EXTS.includes(extname(name)));
  return withoutAbsent({
    tagName: `v${version}`,
    version,
    htmlUrl: '',
    body: manifest.releaseNotes,
    publishedAt: manifest.releaseDate,
    prerelease: false,
    draft: false,
    assets,
    recommendedAsset: pickRecommendedAsset(assets),
  });
}

/** The first with the best score among the files that can be verified. */
export function pickRecommendedAsset(assets: ReleaseAsset[], target: Target = process): ReleaseAsset | undefined {
  const score = ({ name }: ReleaseAsset) => scoreAsset(name, target);
  // `filter` gives a new array, so the sort leaves the caller's list as it was. The sort is
  // stable: of two equal scores, the one listed first wins. Without a candidate the result is
  // undefined.
  return assets.filter((asset) => asset.sha512 && score(asset) >= 0).sort((one, other) => score(other) - score(one))[0];
}

/** -1 for an installer that was made for another processor. */
export function scoreAsset(name: string, target: Target = process): number {
  const lowerName = name.toLowerCase();
  const arch = normalizeArch(target.arch);
  const named = detectAssetArchs(lowerName);
  // A name that mentions no processor passes, and so does one that mentions several when the
  // target's is among them.
  if (named.length > 0 && !named.includes(arch)) return -1;

  const { hints, bonus } = getPlatformHints(target.platform);
  const mentions = (words: string[]) => words.some((word) => lowerName.includes(word));
  // For `App-arm64.dmg` on darwin and arm64 this is 0 + 10 + 15 + 100 = 125. An extension without
  // a bonus adds nothing.
  return (
    (mentions(hints) ? 20 : 0) +
    (mentions(ARCH_HINTS[arch]) ? 10 : 0) +
    (named.includes(arch) ? 15 : 0) +
    (bonus[extname(name)] ?? 0)
  );
}

function normalizeArch(arch: string): Arch {
  if (arch === 'arm64') return arch;
  // Whatever is not recognised counts as x64, `ppc64` included.
  return arch === 'ia32' || arch === 'x32' ? 'ia32' : 'x64';
}

function detectAssetArchs(name: string): Arch[] {
  const archs: Arch[] = [];
  if (/\b(arm64|aarch64)\b/.test(name)) archs.push('arm64');
  if (/\b(x64|x86_64|amd64)\b/.test(name)) archs.push('x64');
  // `x86-64` has a word boundary after `x86`, so without the last pattern such a 64-bit installer
  // would count as ia32.
  if (/\b(ia32|x32|32bit)\b/.test(name) || (/\bx86\b/.test(name) && !/\bx86[_-]?64\b/.test(name))) archs.push('ia32');
  return archs;
}

function getPlatformHints(platform: string): { hints: string[]; bonus: Record<string, number> } {
  if (platform === 'win32') return { hints: ['win'], bonus: { '.exe': 100, '.msi': 90, '.zip': 50 } };
  if (platform === 'darwin') return { hints: ['mac', 'darwin', 'osx'], bonus: { '.dmg': 100, '.zip': 70 } };
  // Any platform other than the two above is treated as Linux.
  return { hints: ['linux'], bonus: { '.deb': 100, '.rpm': 80, '.zip': 40 } };
}

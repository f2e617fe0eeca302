import { createHash } from 'node:crypto';
import { closeSync, lstatSync, openSync, readdirSync, readFileSync, readSync, realpathSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isRecord } from '../../../common/values.ts';

const MANIFEST_FILE = 'manifest.json';
const HASH_BLOCK_BYTES = 1024 * 1024;

type Fields = Record<string, unknown>;

export interface CodexBundleRequest {
  bundleDir: string;
  /** Describes the one Codex build that this release accepts. */
  source: Fields;
  platform: string;
  arch: string;
}

/** Checks the bundle file by file. A failed check throws an error whose message is its code. */
export function verifyCodexBundle({ bundleDir, source, platform, arch }: CodexBundleRequest) {
  check(source.platform === platform && source.arch === arch, 'UNSUPPORTED_PLATFORM');
  const root = realpathSync(bundleDir);
  const manifestPath = join(root, MANIFEST_FILE);
  check(!lstatSync(bundleDir).isSymbolicLink() && !lstatSync(manifestPath).isSymbolicLink(), 'RESOURCE_LINK');

  const manifest = readJsonRecord(manifestPath);
  for (const [field, value] of Object.entries(expectedManifest(source))) {
    check(isDeepStrictEqual(manifest[field], value), `MANIFEST_${field.toUpperCase()}`);
  }

  const hashes = readListedHashes(manifest.files, source.requiredFiles);
  const present = bundleFiles(root).filter((path) => path !== MANIFEST_FILE);
  check(isDeepStrictEqual(present, [...hashes.keys()]), 'RESOURCE_SET');
  for (const [path, hash] of hashes) check(fileSha256(join(root, path)) === hash, 'RESOURCE_HASH');

  const isPinned = (pin: unknown) => isRecord(pin) && hashes.get(String(pin.resourcePath)) === pin.sha256;
  check(isPinned(source.protocolExports), 'PROTOCOL_EXPORTS_HASH');
  check(isPinned(source.sourcePatch), 'SOURCE_PATCH_HASH');

  const layout = readJsonRecord(join(root, 'codex-package.json'));
  const isLaidOut = Object.entries(expectedLayout(source)).every(([field, value]) => layout[field] === value);
  check(isLaidOut, 'PACKAGE_LAYOUT');

  const entrypoint = String(source.entrypoint);
  const binarySha256 = hashes.get(entrypoint);
  check(binarySha256 !== undefined, 'RESOURCE_MISSING');
  return { binaryPath: join(root, entrypoint), binarySha256, manifest };
}

export function readJsonRecord(path: string): Fields {
  const value: unknown = JSON.parse(readFileSync(path, 'utf8'));
  if (!isRecord(value)) throw new Error(`${path} does not hold a record`);
  return value;
}

function check(condition: boolean, code: string): asserts condition {
  if (!condition) throw new Error(`ORVEL_CODEX_${code}`);
}

/** In the order in which they are compared. */
export function expectedManifest(source: Fields): Fields {
  return {
    schemaVersion: 1,
    sourceCommit: source.commit,
    sourceTag: source.tag,
    version: source.version,
    target: source.target,
    platform: source.platform,
    arch: source.arch,
    toolchain: source.toolchain,
    variant: source.variant,
    buildConfiguration: source.buildConfiguration,
    runtimePolicyVersion: source.runtimePolicyVersion,
    sourcePatchSha256: isRecord(source.sourcePatch) ? source.sourcePatch.sha256 : undefined,
    cargoProfile: source.cargoProfile,
    lto: source.lto,
    codegenUnits: source.codegenUnits,
    cargoLockSha256: source.buildCargoLockSha256,
    upstreamCargoLockSha256: source.cargoLockSha256,
    lockPatch: source.lockPatch,
    entrypoint: source.entrypoint,
  };
}

export function expectedLayout({ version, target, variant, entrypoint }: Fields): Fields {
  const folders = { resourcesDir: 'codex-resources', pathDir: 'codex-path' };
  return { layoutVersion: 1, version, target, variant, entrypoint, ...folders };
}

/** By path, in sorted order. */
function readListedHashes(files: unknown, requiredFiles: unknown): Map<string, string> {
  check(isRecord(files), 'MANIFEST_FILES');
  check(Array.isArray(requiredFiles) && requiredFiles.every((path) => Object.hasOwn(files, path)), 'RESOURCE_MISSING');
  const hashes = new Map<string, string>();
  for (const path of Object.keys(files).sort()) {
    const hash = files[path];
    check(isBundlePath(path) && typeof hash === 'string' && /^[0-9a-f]{64}$/.test(hash), 'RESOURCE_PATH');
    hashes.set(path, hash);
  }
  return hashes;
}

function isBundlePath(path: string): boolean {
  return path !== MANIFEST_FILE && !/[\\:]/.test(path) && !path.split('/').some((part) => /^\.{0,2}$/.test(part));
}

function bundleFiles(folder: string, prefix = ''): string[] {
  return readdirSync(folder, { withFileTypes: true })
    .flatMap((entry) => {
      check(!entry.isSymbolicLink(), 'RESOURCE_LINK');
      if (entry.isDirectory()) return bundleFiles(join(folder, entry.name), `${prefix}${entry.name}/`);
      check(entry.isFile(), 'RESOURCE_TYPE');
      return prefix + entry.name;
    })
    .sort();
}

function fileSha256(path: string): string {
  const hash = createHash('sha256');
  const block = Buffer.allocUnsafe(HASH_BLOCK_BYTES);
  const file = openSync(path, 'r');
  try {
    for (let length = readSync(file, block); length > 0; length = readSync(file, block)) {
      hash.update(block.subarray(0, length));
    }
  } finally {
    closeSync(file);
  }
  return hash.digest('hex');
}

/*
 * Writes a small Codex bundle into a temporary folder, runs `configureManagedCodex` on it, and
 * checks both the result and the environment it changed. The undamaged bundle must be accepted;
 * the entries of the damage table must each lead to the error code that is their key. The
 * fixture's hashes are computed from its own texts, so a bundle agrees with its manifest until a
 * case spoils it.
 */
import assert from 'node:assert/strict';
import { hash } from 'node:crypto';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import { configureManagedCodex } from './managed-codex.ts';

const BUILD = { version: '1.0', target: 't', variant: 'v', entrypoint: 'bin/codex' };
/**
 * Spread into both the source description and the manifest, so the two agree unless a case
 * overrides one side.
 */
const SHARED = { ...BUILD, platform: 'linux', arch: 'x64', toolchain: 'tc', lto: true, codegenUnits: 1 };
const LAYOUT = { ...BUILD, layoutVersion: 1, resourcesDir: 'codex-resources', pathDir: 'codex-path' };
const FILES = {
  'bin/codex': 'program',
  'bin/manifest.json': 'an ordinary file',
  patch: 'patch',
  exports: 'exports',
  'codex-package.json': JSON.stringify(LAYOUT),
};
/**
 * The lock hashes go by other names in the manifest: `built` is its `cargoLockSha256`, and
 * `upstream` its `upstreamCargoLockSha256`. The `MANIFEST_CARGOLOCKSHA256` case puts the upstream
 * value where the built one belongs.
 */
const SOURCE = {
  ...SHARED,
  buildCargoLockSha256: 'built',
  cargoLockSha256: 'upstream',
  requiredFiles: ['bin/codex'],
  sourcePatch: { resourcePath: 'patch', sha256: hash('sha256', FILES.patch) },
  protocolExports: { resourcePath: 'exports', sha256: hash('sha256', FILES.exports) },
};

interface Damage {
  source?: object;
  manifest?: object;
  /** Changed in the bundle and in its manifest alike. */
  listed?: Record<string, string>;
  /** Changed in the bundle alone. */
  unlisted?: Record<string, string>;
  link?: string;
  arch?: string;
}

/**
 * `listed` is merged before the hashes are taken and `unlisted` after. An unlisted `bin/codex`
 * holding `Program` therefore sits beside the hash of `program`. The folder is disposed of on
 * return, so the returned `bundle` serves only for comparing paths.
 */
function configure({ source, manifest, listed, unlisted, link, arch = 'x64' }: Damage) {
  using folder = createTemporaryFolder();
  const bundle = join(folder.path, 'resources/bundled-codex/linux-x64');
  const files = { ...FILES, ...listed };
  writeFiles(folder.path, { 'codex-source.json': JSON.stringify({ ...SOURCE, ...source }) });
  writeFiles(bundle, {
    ...files,
    'manifest.json': JSON.stringify({
      ...SHARED,
      schemaVersion: 1,
      sourcePatchSha256: SOURCE.sourcePatch.sha256,
      cargoLockSha256: 'built',
      upstreamCargoLockSha256: 'upstream',
      files: Object.fromEntries(Object.entries(files).map(([path, text]) => [path, hash('sha256', text)])),
      ...manifest,
    }),
    ...unlisted,
  });
  // The target is relative to the link's own folder: `bin/link` points to `bin/patch`, which does
  // not exist.
  if (link) symlinkSync('patch', join(bundle, link));
  // The commercial switch has to override the `0`, and the inherited executable path must not
  // survive.
  const env: NodeJS.ProcessEnv = {
    ORVEL_COMMERCIAL_ENABLED: '1',
    ORVEL_CODEX_ENABLED: '0',
    ORVEL_CODEX_BINARY: '/evil',
  };
  // Without packaging or a main module folder, resources are looked up in `resources` below
  // `appPath`, where the bundle was written.
  const places = { resourcesPath: undefined, appPath: folder.path, dataPath: '/data' };
  return { bundle, env, result: configureManagedCodex({ env, isPackaged: false, platform: 'linux', arch, ...places }) };
}

test('a sound bundle is handed to the backend', () => {
  const { result, env, bundle } = configure({});
  assert.deepEqual(result, { enabled: true, available: true, version: '1.0' });
  assert.partialDeepStrictEqual(env, {
    ORVEL_CODEX_BINARY: join(bundle, 'bin/codex'),
    ORVEL_CODEX_BINARY_SHA256: hash('sha256', 'program'),
    ORVEL_CODEX_DATA_ROOT: '/data/managed-codex',
  });
});

// The first two cases share a source for arm64. One asks for x64, which contradicts it; the other
// asks for arm64, whose bundle folder was never written. `toString` is a name that plain objects
// inherit, so it would pass a lookup not limited to own keys. The last three cases change listed
// files, so that the file hashes agree and a later check has to object.
for (const [code, damage] of Object.entries<Damage>({
  UNSUPPORTED_PLATFORM: { source: { arch: 'arm64' } },
  BUNDLE_UNAVAILABLE: { source: { arch: 'arm64' }, arch: 'arm64' },
  MANIFEST_SCHEMAVERSION: { manifest: { schemaVersion: '1' } },
  MANIFEST_CARGOLOCKSHA256: { manifest: { cargoLockSha256: 'upstream' } },
  MANIFEST_FILES: { manifest: { files: [] } },
  RESOURCE_MISSING: { source: { requiredFiles: ['toString'] } },
  RESOURCE_PATH: { listed: { '../outside': '' } },
  RESOURCE_LINK: { link: 'bin/link' },
  RESOURCE_SET: { unlisted: { extra: '' } },
  RESOURCE_HASH: { unlisted: { 'bin/codex': 'Program' } },
  PROTOCOL_EXPORTS_HASH: { listed: { exports: 'other' } },
  SOURCE_PATCH_HASH: { listed: { patch: 'other' } },
  PACKAGE_LAYOUT: { listed: { 'codex-package.json': JSON.stringify({ ...LAYOUT, pathDir: '/' }) } },
})) {
  test(`a damaged bundle is refused with ${code}, and no executable is named`, () => {
    const { result, env } = configure(damage);
    assert.deepEqual(result, { enabled: true, available: false, errorCode: `ORVEL_CODEX_${code}` });
    assert.equal(env.ORVEL_CODEX_BINARY, undefined);
  });
}

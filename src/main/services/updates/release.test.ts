/*
 * Pins down how a release is read, how its installers are scored and when it is offered. The first
 * tests work on plain values, with the platform given as an argument so that the result does not
 * depend on the host. The last one runs whole checks against a feed that is started for it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { describeRelease, MANIFEST_NAME, startUpdateFeed } from '../../../../test/support/update-feed.ts';
import { checkRelease, mapCdnManifestToRelease, pickRecommendedAsset, scoreAsset } from './release.ts';

// The scores are sums: `App-win-x64.exe` gets 20 for the platform, 10 and 15 for the processor and
// 100 for its extension, which makes 145. `ppc64` is not a known processor and is treated as x64,
// so the amd64 package scores in full in the last row.
for (const [platform, arch, scores] of [
  [
    'win32',
    'x64',
    { 'App-win-x64.exe': 145, 'App-win-arm64.exe': -1, 'App-win.msi': 110, 'app_arm64.exe': 100, 'App-x86.exe': -1 },
  ],
  ['darwin', 'arm64', { 'App-arm64.dmg': 125, 'App-arm64-mac.zip': 115, 'App.dmg': 100 }],
  ['linux', 'ppc64', { 'App-linux-amd64.deb': 145, 'App-x86_64.rpm': 105, 'App-aarch64.deb': -1, 'App.exe': 0 }],
] as const) {
  test(`installers are scored for ${platform} on ${arch}`, () => {
    const scored = Object.keys(scores).map((name) => [name, scoreAsset(name, { platform, arch })]);
    assert.deepEqual(Object.fromEntries(scored), scores);
  });
}

test('a release lists the installers that can be run by hand, and recommends none that cannot be verified', () => {
  const files = [
    { url: 'App.deb' },
    { url: ' 2.3/App.rpm ', sha512: 'a' },
    { url: 'App.EXE' },
    { url: 'App.AppImage' },
  ];
  const { tagName, assets = [] } = mapCdnManifestToRelease({ version: 'v2.3.0', files }, 'https://cdn.test/u') ?? {};
  assert.equal(tagName, 'v2.3.0');
  assert.deepEqual(assets, [
    { name: 'App.deb', url: 'https://cdn.test/u/App.deb', size: 0 },
    { name: 'App.rpm', url: 'https://cdn.test/u/2.3/App.rpm', size: 0, sha512: 'a' },
  ]);
  // By extension the deb would win with 100 against 80, but it has no checksum.
  assert.equal(pickRecommendedAsset(assets, { platform: 'linux', arch: 'x64' })?.name, 'App.rpm');
});

test('a check offers only a newer version, a prerelease only to who wants them, and names the latest whenever it can be read', async () => {
  using feed = await startUpdateFeed();
  for (const [offered, current, allowsPrerelease, expected] of [
    ['2.3.0', 'v2.2', false, [true, '2.3.0']],
    ['2.3.0-beta.1', '2.3.0', true, [false, '2.3.0-beta.1']],
    ['2.4.0-beta.1', '2.3.0', true, [true, '2.4.0-beta.1']],
    ['2.4.0-beta.1', '2.3.0', false, [false, '2.4.0-beta.1']],
    ['2.4.0-beta.2', '2.4.0-beta.1', false, [true, '2.4.0-beta.2']],
    ['latest', '2.3.0', false, [false, undefined]],
  ] as const) {
    // Each row replaces the manifest on the same feed, so the rows have to run one after the
    // other.
    feed.files[MANIFEST_NAME] = describeRelease(offered);
    const { updateAvailable, latest } = await checkRelease(feed.channel, current, allowsPrerelease);
    assert.deepEqual([updateAvailable, latest?.version], expected);
  }
  // The URL alone is 1,048,576 characters long. The check has to reject here, not answer that
  // there is no update.
  feed.files[MANIFEST_NAME] = describeRelease('2.4.0', { url: 'x'.repeat(1024 * 1024) });
  await assert.rejects(checkRelease(feed.channel, '2.3.0', false), /metadata is invalid/);
});

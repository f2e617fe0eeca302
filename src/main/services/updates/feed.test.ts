/*
 * Checks which addresses count as a feed or as lying inside it, and how fetching a manifest
 * succeeds or fails. The first two tests call the address functions directly. The others start a
 * local feed, script its answers for the manifest's name before the fetch, and compare the result
 * or the error's wording. `using` closes each feed when its test ends.
 */
import assert from 'node:assert/strict';
import type { ServerResponse } from 'node:http';
import { test } from 'node:test';
import { answerWith, describeRelease, MANIFEST_NAME, startUpdateFeed } from '../../../../test/support/update-feed.ts';
import { isUrlWithinUpdateFeed, resolveUpdateFeedUrl } from './feed.ts';
import { fetchCdnManifest } from './manifest.ts';

test('only a plain HTTPS folder is a feed, and loopback HTTP in update tests', () => {
  const resolve = (address: string, isTest = '', name?: string) =>
    resolveUpdateFeedUrl({ ORVEL_REZU_UPDATE_FEED_URL: address, ORVEL_REZU_UPDATE_TEST: isTest }, name);
  // Spaces and final slashes go, the host becomes lower case, and 443 is dropped as the default
  // port of HTTPS.
  assert.equal(resolve(' https://CDN.test:443/updates// '), 'https://cdn.test/updates');
  assert.equal(resolve('http://[::1]:8/', '1'), 'http://[::1]:8');
  for (const address of [
    '',
    'cdn.test',
    'http://cdn.test',
    'https://me@cdn.test',
    'https://cdn.test/?a',
    'https://cdn.test/#a',
  ]) {
    assert.equal(resolve(address, '1'), undefined, address);
  }
  assert.equal(resolve('http://127.0.0.1'), undefined);
  assert.equal(resolve('https://cdn.test', '', 'Another Product'), undefined);
});

test('only what lies below the feed is inside it', () => {
  const isInside = (url: string) => isUrlWithinUpdateFeed(url, 'https://cdn.test/updates');
  assert.ok(isInside('https://cdn.test/updates/2.3/My%20App.deb?fresh=1'));
  // `-old/a` shares only the beginning of the folder's name. `%252E%252e` is still `%2E%2e` after
  // one decoding, which the pattern catches, and `%zz` makes the decoding throw.
  const paths = ['', '-old/a', '/../a', '/%2e%2e/a', '/..%2Fa', '/%252E%252e/a', '/a%5Cb', '/%zz', '/a#b'];
  const origins = ['http://cdn.test', 'https://cdn.test:8443', 'https://me@cdn.test', 'https://cdn.test.evil.test'];
  const outside = [
    ...paths.map((path) => `https://cdn.test/updates${path}`),
    ...origins.map((origin) => `${origin}/updates/a`),
  ];
  // Comparing lists rather than booleans makes a failure name the addresses that got through.
  assert.deepEqual(outside.filter(isInside), []);
});

/**
 * Each one leads back to the manifest's own name, so the next scripted answer serves the next hop.
 */
const redirects = (count: number) => Array.from({ length: count }, () => answerWith(302, { Location: MANIFEST_NAME }));

test('eight redirects inside the feed are followed', async () => {
  using feed = await startUpdateFeed();
  // The loop allows nine requests: eight are answered by redirects and the ninth by the manifest.
  // A ninth redirect would use up the loop.
  feed.script(MANIFEST_NAME, ...redirects(8));
  assert.deepEqual(await fetchCdnManifest(feed.channel), JSON.parse(describeRelease('2.3.0')));
});

// 304 lies between 300 and 399, so it is handled as a redirect, here without a Location. In the
// manifest without files, the entry's numeric `url` gets it dropped, which leaves an empty list.
for (const [name, answers, message] of [
  ['a missing manifest', [answerWith(404)], 'Update metadata request failed (404)'],
  ['broken YAML', [answerWith(200, {}, 'version: [')], 'Update metadata is invalid'],
  [
    'a manifest without files',
    [answerWith(200, {}, 'version: 2.3.0\nfiles: [{url: 7}]')],
    'Update metadata is invalid',
  ],
  [
    'a broken connection',
    [(response: ServerResponse) => void response.destroy()],
    'Connection failed, please try again (other side closed)',
  ],
  ['a ninth redirect', redirects(9), 'Too many download redirects'],
  ['a redirect to nowhere', [answerWith(304)], 'Download redirect did not include a Location header'],
] as const) {
  test(`${name} is an error in words`, async () => {
    using feed = await startUpdateFeed();
    feed.script(MANIFEST_NAME, ...answers);
    await assert.rejects(fetchCdnManifest(feed.channel), { message });
  });
}

test('the time limit also covers a body that never ends', async () => {
  using feed = await startUpdateFeed();
  feed.script(MANIFEST_NAME, (response) => void response.write('version: '));
  await assert.rejects(fetchCdnManifest(feed.channel, 200), { message: 'Update metadata request timed out' });
});

test('a redirect to another port is refused before it is asked', async () => {
  using feed = await startUpdateFeed();
  using other = await startUpdateFeed();
  feed.script(MANIFEST_NAME, answerWith(302, { Location: `${other.feedUrl}/${MANIFEST_NAME}` }));
  // Both feeds share a host and differ in port, so the refusal rests on the origin, though the
  // message names the host alone.
  await assert.rejects(fetchCdnManifest(feed.channel), { message: 'Download host is not allowed: 127.0.0.1' });
  assert.deepEqual(other.listRequests(), []);
});

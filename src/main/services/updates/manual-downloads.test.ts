/*
 * Runs manual downloads against a local feed and a temporary folder. Each run is judged by what it
 * leaves behind: the events it sent, the ranges it asked for and the files in the folder. `setUp`
 * gathers these, and a test scripts the feed's answer before it starts the download that should
 * meet it. Downloads go on in the background, so tests wait for an event that marks the end before
 * they look at the results.
 */
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, statSync, symlinkSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import { test } from 'node:test';
import { setImmediate as nextTurnOfLoop } from 'node:timers/promises';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import {
  answerWith,
  INSTALLER,
  INSTALLER_DIGEST,
  INSTALLER_NAME,
  stall,
  startUpdateFeed,
} from '../../../../test/support/update-feed.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { ManualDownloadProgress, ManualDownloadRequest } from '../../../common/records/update.ts';
import { createManualDownloads } from './manual-downloads.ts';

const INTEGRITY = 'The downloaded installer failed its integrity check. Please try again.';
/**
 * The same suffix as `attemptDownload` uses, so a test can plant a partial file or watch one grow.
 */
const PARTIAL = `${INSTALLER_NAME}.part`;

async function setUp() {
  const folder = createTemporaryFolder();
  const feed = await startUpdateFeed();
  const events: ManualDownloadProgress[] = [];
  const downloads = createManualDownloads(feed.channel, folder.path, (event) => events.push(event));
  const url = `${feed.feedUrl}/${INSTALLER_NAME}`;
  return {
    feed,
    events,
    url,
    folder: folder.path,
    cancel: downloads.cancel,
    // The request is spread last, so a test can replace the address, or take the digest away with
    // `sha512: undefined`.
    start: (request?: ManualDownloadRequest) => downloads.start({ url, sha512: INSTALLER_DIGEST, ...request }),
    // `starting` and `downloading` end in "ing" and are passed over; `completed`, `error` and
    // `cancelled` count as an end. The id keeps simultaneous downloads apart.
    waitForEnd: ({ downloadId }: { downloadId: string }) =>
      waitFor('the end', () =>
        events.find((event) => event.downloadId === downloadId && !event.status.endsWith('ing')),
      ),
    waitForPartial: () =>
      waitFor('the first bytes', () => statSync(join(folder.path, PARTIAL), { throwIfNoEntry: false })?.size === 1000),
    listRanges: () => feed.listRequests().map(({ range }) => range),
    [Symbol.dispose]() {
      feed[Symbol.dispose]();
      folder.remove();
    },
  };
}

test('a download that was cut goes on where it stopped', async () => {
  using run = await setUp();
  run.feed.script(INSTALLER_NAME, stall);
  const first = run.start();
  // The bytes must be on the disk before the line is cut, or there would be nothing to resume.
  await run.waitForPartial();
  // Starting the same download again while it runs joins it, since a target may have only one
  // attempt at a time.
  assert.deepEqual(run.start(), first);
  run.feed.listRequests()[0]?.response.destroy();
  assert.equal((await run.waitForEnd(first)).status, 'error');

  const { status, file_path = '', percent } = await run.waitForEnd(run.start());
  // The first request starts at zero and so carries no range; the second takes its offset from the
  // 1000 bytes in the partial file.
  assert.deepEqual([status, percent, run.listRanges()], ['completed', 100, [undefined, 'bytes=1000-']]);
  assert.deepEqual(readFileSync(file_path), INSTALLER);
  assert.deepEqual(readdirSync(run.folder), [INSTALLER_NAME]);
});

/**
 * The length stays the same, so only the digest can tell the difference. `Buffer.from` copies,
 * which keeps the shared `INSTALLER` intact.
 */
const changed = Buffer.from(INSTALLER).fill('x', 4000, 4001);
// The number is how many requests are expected. A 206 that starts at 900 does not fit the 1000
// bytes already held, so the partial file is discarded rather than joined to it.
for (const [name, answer, requests, error] of [
  ['the whole file starts it over', answerWith(200, {}, INSTALLER), 1, undefined],
  ['416 asks again from the start', answerWith(416), 2, undefined],
  [
    'another range fails',
    answerWith(206, { 'Content-Range': 'bytes 900-4999/5000' }, INSTALLER.subarray(900)),
    1,
    INTEGRITY,
  ],
  ['one changed byte fails', answerWith(200, {}, changed), 1, INTEGRITY],
] as const) {
  test(`as answer to a resumed download, ${name}`, async () => {
    using run = await setUp();
    writeFiles(run.folder, { [PARTIAL]: INSTALLER.subarray(0, 1000) });
    run.feed.script(INSTALLER_NAME, answer);
    assert.equal((await run.waitForEnd(run.start())).error, error);
    assert.deepEqual(run.listRanges(), ['bytes=1000-', undefined].slice(0, requests));
    // A failed check removes the partial file too, so the next attempt does not build on bad
    // bytes.
    assert.deepEqual(readdirSync(run.folder), error ? [] : [INSTALLER_NAME]);
  });
}

test('a line that falls silent is given up', async (t) => {
  using run = await setUp();
  run.feed.script(INSTALLER_NAME, () => {});
  // Must come before the start, so that the download's silence timer is set on the mocked clock.
  // `setImmediate` stays real, which lets the next step yield to the loop.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const silent = run.start();
  await nextTurnOfLoop();
  // Equal to `SILENCE_LIMIT_MS` in the download; the two must change together.
  t.mock.timers.tick(30_000);
  t.mock.timers.reset();
  assert.equal((await run.waitForEnd(silent)).error, 'Connection failed, please try again');
});

test('a full disk gets its room back', { skip: !existsSync('/dev/full') }, async () => {
  using run = await setUp();
  // Every write to this device fails with ENOSPC. The clean-up removes the link, not the device.
  symlinkSync('/dev/full', join(run.folder, PARTIAL));
  assert.equal((await run.waitForEnd(run.start())).error, 'The disk is full');
  assert.deepEqual(readdirSync(run.folder), []);
});

test('the fallback is tried when the first address fails', async () => {
  using run = await setUp();
  await run.waitForEnd(run.start({ url: `${run.feed.feedUrl}/gone.deb`, fallbackUrl: run.url }));
  // `downloading` comes from an interval timer, so its count depends on speed and is left out. The
  // failed first address shows only as a second `starting`, not as an error.
  const statuses = run.events.map(({ status }) => status).filter((status) => status !== 'downloading');
  assert.deepEqual(statuses, ['starting', 'starting', 'completed']);
});

test('nothing is fetched from outside the feed, or without a digest', async () => {
  using run = await setUp();
  using other = await startUpdateFeed();
  const outside = `${other.feedUrl}/${INSTALLER_NAME}`;
  const message = 'Download host is not allowed: 127.0.0.1';
  // Both addresses and the digest are checked before anything starts, so `start` itself throws. A
  // redirect shows only during the transfer, and therefore arrives as an event.
  assert.throws(() => run.start({ url: outside }), { message });
  assert.throws(() => run.start({ fallbackUrl: outside }), { message });
  assert.throws(() => run.start({ sha512: undefined }), { message: INTEGRITY });
  run.feed.script(INSTALLER_NAME, answerWith(302, { Location: outside }));
  assert.equal((await run.waitForEnd(run.start())).error, message);
  assert.deepEqual(other.listRequests(), []);
});

test('each download gets a file of its own, inside the folder', async () => {
  using run = await setUp();
  writeFiles(run.folder, { 'App.exe': 'mine' });
  const requests = [{ file_name: '../App.exe' }, { file_name: 'App.exe', fallbackUrl: run.url }, { file_name: '..' }];
  const ends = await Promise.all(requests.map(run.start).map(run.waitForEnd));
  const paths = ends.map(({ file_path = '' }) => file_path);
  // The existing `App.exe` is kept, and two downloads running together still get different
  // numbers. `..` leaves no usable name, so one is made up.
  assert.match(paths.map((path) => basename(path)).join(), /^App \(1\)\.exe,App \(2\)\.exe,Orvel Rure-update-\d+$/);
  assert.deepEqual([...new Set(paths.map(dirname))], [run.folder]);
});

test('a cancelled download says so once, and does not disturb the one that follows at once', async () => {
  using run = await setUp();
  run.feed.script(INSTALLER_NAME, stall);
  run.start({ downloadId: 'first' });
  await run.waitForPartial();
  run.cancel('first');
  // Taken right after the cancel, which must have sent its event by then: the last one counted is
  // `cancelled`, and all later ones belong to the second download.
  const count = run.events.length;
  assert.equal((await run.waitForEnd(run.start({ downloadId: 'second' }))).status, 'completed');
  // This download has already completed, so cancelling it must add no event.
  run.cancel('second');
  assert.equal(run.events[count - 1]?.status, 'cancelled');
  assert.ok(
    run.events.slice(count).every(({ downloadId, status }) => downloadId === 'second' && status !== 'cancelled'),
  );
  assert.deepEqual(readFileSync(join(run.folder, INSTALLER_NAME)), INSTALLER);
});

/*
 * Drives the update service against a local feed, with a temporary folder for its records and its
 * cache. The service tests get their own feed and folder from setUp, along with two logs: the
 * statuses sent out and the steps of an installation. Another call of launch stands for a restart,
 * because the new service knows only what the files in the folder have kept. The last test needs
 * no service and checks the installer's failure marker alone.
 */
import assert from 'node:assert/strict';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { createTemporaryFolder, writeFiles } from '../../../../test/support/temporary-folder.ts';
import {
  answerWith,
  describeRelease,
  INSTALLER_NAME,
  MANIFEST_NAME,
  stall,
  startUpdateFeed,
} from '../../../../test/support/update-feed.ts';
import { waitFor } from '../../../../test/support/wait-for.ts';
import type { AutoUpdateStatus } from '../../../common/records/update.ts';
import { readAutoUpdateDiagnostics } from '../../backend/process/install-diagnostics.ts';
import { type AutoUpdaterOptions, AutoUpdaterService } from './auto-updater.ts';
import { consumeInstallerLastFailure, getInstallerLastFailureMarkerPath } from './installer-marker.ts';
import type { Installer } from './installers.ts';
import { createUpdateClient } from './update-client.ts';

async function setUp() {
  const folder = createTemporaryFolder();
  const feed = await startUpdateFeed();
  const statuses: AutoUpdateStatus[] = [];
  const steps: string[] = [];
  // The returned function only logs its name, so the order of calls across installer, backend and
  // quit can be compared as one list.
  const step = (name: string) => async () => void steps.push(name);

  /** As a start of the application does. */
  function launch(changes: Partial<AutoUpdaterOptions> = {}, installer: Partial<Installer> = {}) {
    const service = new AutoUpdaterService({
      client: createUpdateClient(feed.channel, join(folder.path, 'cache'), '.deb'),
      installer: { extension: '.deb', handOver: step('hand over'), ...installer },
      t: feed.channel.t,
      userDataPath: folder.path,
      currentVersion: '2.2.0',
      isPackaged: true,
      isCheckForced: false,
      isOnline: () => true,
      backend: { stop: step('stop'), resume: step('resume') },
      quit: step('quit'),
      onStatus: (status) => statuses.push(status),
      ...changes,
    });
    service.initialize();
    return service;
  }

  return {
    feed,
    statuses,
    steps,
    launch,
    folder: folder.path,
    cachedFile: join(folder.path, 'cache', INSTALLER_NAME),
    [Symbol.dispose]() {
      feed[Symbol.dispose]();
      folder.remove();
    },
  };
}

test('the background check offers a newer release, downloads nothing, and is remembered by that version', async (t) => {
  using run = await setUp();
  // Being offline ends this check before any status or request, which is why one request is
  // counted below.
  await run.launch({ isOnline: () => false }).checkForUpdatesAndNotify();
  // The timers must be mocked before the service sets its own, or the ticks would not reach them.
  t.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] });
  run.launch().startPeriodicUpdateChecks();
  t.mock.timers.tick(2_999);
  assert.equal(run.statuses.length, 0);
  t.mock.timers.tick(1);
  // Mocked timers stand still unless they are ticked, so the real ones return before the wait.
  t.mock.timers.reset();
  await waitFor('the offer', () => run.statuses.length === 2);

  const { files: _files, ...release } = JSON.parse(describeRelease('2.3.0'));
  const offer = { status: 'available', currentVersion: '2.2.0', ...release };
  assert.deepEqual(run.statuses, [{ status: 'checking' }, offer]);
  assert.equal(run.feed.listRequests().length, 1);
  assert.deepEqual(run.launch().getStatusSnapshot(), offer);
  // The stored offer holds only for the version that it was made for. This launch gets nothing and
  // also uses up the record, so the next one finds none even as 2.2.0.
  assert.equal(run.launch({ currentVersion: '2.2.1' }).getStatusSnapshot(), undefined);
  assert.equal(run.launch().getStatusSnapshot(), undefined);
});

test('what is not newer, or a prerelease that nobody asked for, is not offered and withdraws the offer', async () => {
  using run = await setUp();
  const service = run.launch();
  for (const version of ['2.2.0', '2.1.9', '2.2.0-beta.1', 'latest', '2.4.0-beta.1']) {
    // Each round begins with a real offer, so that there is something to withdraw.
    run.feed.files[MANIFEST_NAME] = describeRelease('2.3.0');
    await service.checkForUpdates();
    run.feed.files[MANIFEST_NAME] = describeRelease(version);
    assert.equal(await service.checkForUpdates(), undefined, version);
    assert.deepEqual(run.statuses.at(-1), { status: 'not-available' });
    assert.equal(existsSync(join(run.folder, 'orvel-rure-update-status.json')), false);
  }
  service.setAllowPrerelease(true);
  // The feed still holds the last version of the list, so the setting alone turns it into an
  // offer.
  assert.equal((await service.checkForUpdates())?.version, '2.4.0-beta.1');
});

test('neither a redirect nor a manifest leads the automatic path out of the feed', async () => {
  using run = await setUp();
  using other = await startUpdateFeed();
  const service = run.launch();
  // No check has run, so the service has no release in hand and must ask for the manifest before
  // the installer.
  for (const name of [MANIFEST_NAME, INSTALLER_NAME]) {
    run.feed.script(name, answerWith(302, { Location: `${other.feedUrl}/${name}` }));
    await assert.rejects(service.downloadUpdate(), /Update request is outside/);
  }
  run.feed.files[MANIFEST_NAME] = describeRelease('2.3.0', { url: `${other.feedUrl}/${INSTALLER_NAME}` });
  await assert.rejects(service.downloadUpdate(), /Update asset is outside/);
  run.feed.files[MANIFEST_NAME] = describeRelease('2.3.0', { sha512: undefined });
  await assert.rejects(service.downloadUpdate(), /No compatible download/);
  // The errors alone would not show that the other feed was left alone; its empty request list
  // does.
  assert.deepEqual(other.listRequests(), []);
});

test('a download that follows a cancel at once can be joined and cancelled in its turn', async () => {
  using run = await setUp();
  const service = run.launch();
  const waitForRequests = (count: number) =>
    waitFor('the request', () => run.feed.listRequests(INSTALLER_NAME).length === count);
  await service.checkForUpdates();
  // Both downloads have to stay open until they are cancelled, hence one stalled answer for each.
  run.feed.script(INSTALLER_NAME, stall, stall);
  const first = service.downloadUpdate();
  await waitForRequests(1);
  service.cancelDownload();
  // Starts before the first download has unwound. When that one ends, it must not clear the record
  // of this one, or the next call would begin a third request instead of joining.
  const second = service.downloadUpdate();
  // A cancelled download resolves, so a plain await is enough here.
  await first;
  await waitForRequests(2);
  const joined = service.downloadUpdate();
  service.cancelDownload();
  await Promise.all([second, joined]);

  assert.equal(run.feed.listRequests(INSTALLER_NAME).length, 2);
  assert.deepEqual([service.getStatusSnapshot()?.status, service.getStatusSnapshot()?.version], ['available', '2.3.0']);
  assert.ok(run.statuses.every(({ status }) => status !== 'error' && status !== 'downloaded'));
});

test('a cached installer is restored and installed only while its digest is right', async () => {
  using run = await setUp();
  await run.launch().downloadUpdate();
  const service = run.launch();
  const { ready, filePath, size } = await service.restoreDownloadedUpdateIfAvailable();
  assert.deepEqual([ready, filePath, size], [true, run.cachedFile, 5000]);
  // Still one request: the restore took the file from the cache.
  assert.equal(run.feed.listRequests(INSTALLER_NAME).length, 1);

  // The change comes after the restore, so only the digest check at installation can notice it.
  // That check precedes the stop of the backend, and no step is logged.
  writeFileSync(run.cachedFile, 'something else');
  await assert.rejects(service.quitAndInstall(), /integrity check/);
  assert.deepEqual(run.steps, []);
  assert.deepEqual(await run.launch().restoreDownloadedUpdateIfAvailable(), { ready: false });

  await service.downloadUpdate();
  // Both calls get the same promise, so each step appears once.
  await Promise.all([service.quitAndInstall(), service.quitAndInstall()]);
  assert.deepEqual(run.steps, ['stop', 'hand over', 'quit']);
  assert.ok(readAutoUpdateDiagnostics(run.folder)?.lastQuitAndInstallAt);
});

test('a backend that cannot be stopped ends the installation with an error, and is started again', async () => {
  using run = await setUp();
  const resume = async () => void run.steps.push('resume');
  // The whole backend object is replaced, so resume has to be given again. The failing stop logs
  // nothing, which leaves 'resume' as the only step.
  const service = run.launch({ backend: { stop: () => Promise.reject(new Error('stuck')), resume } });
  await service.downloadUpdate();
  await assert.rejects(service.quitAndInstall());
  assert.deepEqual(run.statuses.at(-1), {
    status: 'error',
    error: 'Preparing installation failed. Please try again later.',
  });
  assert.deepEqual(run.steps, ['resume']);
});

test('an installer that prepares its download is waited for, a minute at most', async (t) => {
  using run = await setUp();
  const preparation = Promise.withResolvers<void>();
  const service = run.launch({}, { prepare: () => preparation.promise });
  await service.downloadUpdate();
  // Mocked only after the download, so that its own work runs on real time.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const late = service.quitAndInstall();
  // The service gets as far as its timer without awaiting anything, so the status is already there
  // and the tick below finds the timer set.
  assert.deepEqual(run.statuses.at(-1), { status: 'preparing-install', version: '2.3.0' });
  t.mock.timers.tick(60_000);
  await assert.rejects(late, /timed out/);
  t.mock.timers.reset();
  assert.deepEqual(run.steps, []);

  // The timeout ended only the first attempt. The second waits for the same preparation, which is
  // still running, and goes on once it resolves.
  const installing = service.quitAndInstall();
  preparation.resolve();
  await installing;
  assert.deepEqual(run.steps, ['stop', 'hand over', 'quit']);
});

test("the installer's failure marker is given once, and a file that is none stays", () => {
  using folder = createTemporaryFolder();
  const fixed = { schemaVersion: 1, kind: 'app-cannot-be-closed', phase: 'customCheckAppRunning' };
  const marker = { ...fixed, silent: true, updated: true, retryCount: 3, instDir: 'a', logPath: 'b', at: 'c' };
  function consume(change: object) {
    // The marker's path is asked for relative to '.', because writeFiles takes names within the
    // folder.
    writeFiles(folder.path, { [getInstallerLastFailureMarkerPath('.')]: JSON.stringify({ ...marker, ...change }) });
    return [consumeInstallerLastFailure(folder.path), existsSync(getInstallerLastFailureMarkerPath(folder.path))];
  }
  // Each change spoils one field of a marker that is otherwise valid. The file is then neither
  // reported nor deleted.
  for (const change of [{ silent: false }, { schemaVersion: 2 }, { retryCount: '3' }, { blockers: 'me' }]) {
    assert.deepEqual(consume(change), [undefined, true]);
  }
  // An unknown field does not spoil the marker but is left out of the result. The file is gone
  // afterwards, so the next call finds nothing.
  assert.deepEqual(consume({ more: 1 }), [marker, false]);
  assert.equal(consumeInstallerLastFailure(folder.path), undefined);
});

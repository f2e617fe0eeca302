/*
 * Takes the application from a check for a release to the start of its installer. A check keeps
 * the release if it is wanted and newer, a download fetches its installer, and an installation
 * waits for any preparation, checks the file again, stops the backend, hands over and quits. Every
 * status goes through one broadcast, which also advances the snapshot for late windows and keeps
 * the records. Checks and downloads need initialize first, and an installation needs a download
 * that was completed or restored.
 */
import type { TFunction } from 'i18next';
import type { AutoUpdateStatus, RestoredUpdate, UpdateOffer } from '../../../common/records/update.ts';
import { errorMessage, withoutAbsent } from '../../../common/values.ts';
import { isNewerVersion } from '../../../common/versions.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { Installer } from './installers.ts';
import type { Manifest } from './manifest.ts';
import { loadAvailability, type RecordPlace, recordAutoUpdateEvent, saveAvailability } from './records.ts';
import { isWantedRelease } from './release.ts';
import type { PendingInstaller, UpdateClient } from './update-client.ts';

const STARTUP_UPDATE_CHECK_DELAY_MS = 3_000;
const PERIODIC_UPDATE_CHECK_INTERVAL_MS = 6 * 60 * 60 * 1_000;
const MAC_NATIVE_INSTALL_READY_TIMEOUT_MS = 60_000;

export interface AutoUpdaterOptions extends RecordPlace {
  client: UpdateClient;
  installer: Installer;
  t: TFunction;
  isPackaged: boolean;
  /** A checkout checks only when it is told to. */
  isCheckForced: boolean;
  isOnline(): boolean;
  /**
   * The service calls resume only after stop or the hand-over has failed.
   */
  backend: { stop(): Promise<void>; resume(): Promise<void> };
  quit(): void;
  onStatus(status: AutoUpdateStatus): void;
}

interface DownloadedUpdate {
  version: string;
  file: PendingInstaller;
  /** While the installer prepares the file; says whether that went well. */
  preparation?: Promise<boolean>;
}

/** The automatic path: it looks for a release by itself, and downloads and installs only when it is asked to. */
export class AutoUpdaterService {
  readonly #options: AutoUpdaterOptions;
  #isInitialized = false;
  #allowPrerelease = false;
  #timers: NodeJS.Timeout[] = [];
  /**
   * A count and not a flag, because checks and restores may overlap and the first to end must not
   * hide the others.
   */
  #runningChecks = 0;
  /** What the last check found. */
  #release: Manifest | undefined;
  /**
   * Cleared at once by a cancel, although the cancelled run may still be unwinding; a new download
   * can therefore start immediately.
   */
  #download: { controller: AbortController; done: Promise<void> } | undefined;
  /**
   * Compared by identity during an installation, so each download or restore must set a new
   * object.
   */
  #downloaded: DownloadedUpdate | undefined;
  /**
   * Stays set after success, so later calls get the same promise; only a failure clears it for
   * another attempt.
   */
  #installing: Promise<void> | undefined;
  #snapshot: AutoUpdateStatus | undefined;

  constructor(options: AutoUpdaterOptions) {
    this.#options = options;
    this.#snapshot = options.isPackaged ? loadAvailability(options) : undefined;
  }

  initialize(): void {
    this.#isInitialized = true;
  }

  /** The last status that a window which opens late can act on. */
  getStatusSnapshot(): AutoUpdateStatus | undefined {
    return this.#snapshot;
  }

  setAllowPrerelease(isAllowed: boolean): void {
    this.#allowPrerelease = isAllowed;
    console.info(`Prerelease updates ${isAllowed ? 'enabled' : 'disabled'} for the configured feed`);
  }

  startPeriodicUpdateChecks(): void {
    // The list stays filled after the first timer has fired, so a second call adds no further
    // timers until reset empties it.
    if (!this.#isInitialized || this.#timers.length > 0) return;
    const check = () => void this.checkForUpdatesAndNotify();
    // Without unref the pending timers would keep the process alive. The first check comes after 3
    // seconds, the next 6 hours after the start.
    this.#timers = [
      setTimeout(check, STARTUP_UPDATE_CHECK_DELAY_MS).unref(),
      setInterval(check, PERIODIC_UPDATE_CHECK_INTERVAL_MS).unref(),
    ];
  }

  async checkForUpdatesAndNotify(): Promise<void> {
    // A check forgets the downloaded update, so one in the background must not run once a download
    // is ready to install.
    if (this.#runningChecks > 0 || this.#download || this.#downloaded || !this.#options.isOnline()) return;
    await this.checkForUpdates().catch(logFailure('Auto-update check failed:'));
  }

  /** The release, when it is newer. */
  async checkForUpdates(): Promise<UpdateOffer | undefined> {
    const release = await this.#whileChecking(() => this.#check());
    return release && toOffer(release);
  }

  /** Joins the download that runs. Resolves when it is complete or was cancelled. */
  async downloadUpdate(): Promise<void> {
    this.#assertInitialized();
    if (!this.#download) {
      const controller = new AbortController();
      // The run starts before this assignment, but its first await yields even with a release in
      // hand, so it cannot clear the field too early.
      this.#download = { controller, done: this.#runDownload(controller.signal) };
    }
    return this.#download.done;
  }

  cancelDownload(): void {
    if (this.#download) console.info('[auto-update] Cancelling active auto-update download');
    this.#download?.controller.abort();
    this.#download = undefined;
    this.#broadcastStatus({ status: 'cancelled' });
  }

  /** Takes the installer that an earlier run downloaded, if it is whole and still the latest. */
  restoreDownloadedUpdateIfAvailable(): Promise<RestoredUpdate> {
    const { client, currentVersion } = this.#options;
    // The count covers the cache check too, so no background check starts between finding the
    // release and marking its file.
    return this.#whileChecking(async () => {
      const release = await this.#check();
      if (!release) return { ready: false };
      const file = client.chooseInstaller(release);
      if (!file) console.warn('[auto-update] No platform update file found for cached update restore');
      if (!file || !(await client.isCached(file))) return { ready: false };

      const { version, releaseNotes } = release;
      // From here on a restored file is treated like a fresh download, with the same status and
      // preparation.
      this.#markDownloaded(version, file);
      return withoutAbsent({
        ready: true,
        version,
        currentVersion,
        filePath: file.path,
        releaseNotes,
        size: file.size,
      });
    });
  }

  /** The installer starts once, however often this is called. After a failure the application goes on as before. */
  quitAndInstall(): Promise<void> {
    this.#installing ??= this.#install().catch((error: unknown) => {
      this.#installing = undefined;
      this.#broadcastStatus({ status: 'error', error: errorMessage(error) });
      throw error;
    });
    return this.#installing;
  }

  reset(): void {
    // Emptying the list lets the periodic checks be started again. In Node clearTimeout also ends
    // an interval.
    for (const timer of this.#timers.splice(0)) clearTimeout(timer);
    // The abort comes before the fields are cleared; the aborted run then ends without a status
    // and without touching them.
    this.#download?.controller.abort();
    this.#isInitialized = this.#allowPrerelease = false;
    this.#download = this.#downloaded = this.#release = this.#snapshot = undefined;
  }

  #assertInitialized(): void {
    if (!this.#isInitialized) throw new Error('AutoUpdaterService not initialized');
  }

  async #whileChecking<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#runningChecks += 1;
    try {
      // The await is needed: without it the count would drop as soon as the work had begun.
      return await work();
    } finally {
      this.#runningChecks -= 1;
    }
  }

  async #check(): Promise<Manifest | undefined> {
    const { client, currentVersion, isPackaged, isCheckForced, t } = this.#options;
    this.#assertInitialized();
    // Thrown before anything is cleared or broadcast, so a refused check leaves the snapshot and
    // the downloaded update as they were.
    if (!isPackaged && !isCheckForced) {
      console.info('[auto-update] checkForUpdates returned null');
      throw new Error(t('update.errors.checkReturnedNull'));
    }

    console.info('Checking for updates...');
    // Dropped before the feed answers, so after a failed check the update has to be restored or
    // downloaded again before it can be installed.
    this.#downloaded = undefined;
    this.#broadcastStatus({ status: 'checking' });
    const release = await client.getLatestVersion().catch((error: unknown) => {
      console.error('Check for updates failed:', errorMessage(error));
      // A window would take it for the end of the download.
      if (!this.#download) this.#broadcastStatus({ status: 'error', error: errorMessage(error) });
      throw error;
    });

    const { version } = release;
    const isWanted = isWantedRelease(version, currentVersion, this.#allowPrerelease);
    // The two tests stay apart because isWanted also decides about the cache below. With 2.2.0
    // installed and prereleases off, 2.4.0-beta.1 is not offered, but the cached file stays; a
    // feed at 2.2.0 empties the cache.
    this.#release = isWanted && isNewerVersion(version, currentVersion) ? release : undefined;
    if (this.#release) {
      console.info(`Update available: ${version}`);
      // A download that began meanwhile has got further than this news.
      const isNews = !this.#download && !this.#downloaded;
      if (isNews) this.#broadcastStatus({ status: 'available', currentVersion, ...toOffer(release) });
    } else {
      console.info('Application is up to date', { feedVersion: version, installedVersion: currentVersion });
      this.#broadcastStatus({ status: 'not-available' });
      // What the cache holds has been installed by now, or was withdrawn.
      if (isWanted && isPackaged) client.emptyCache().catch(logFailure('[auto-update] Failed to empty the cache:'));
    }
    return this.#release;
  }

  /** Once cancelled it says nothing more, so that it cannot disturb the download that follows it. */
  async #runDownload(signal: AbortSignal): Promise<void> {
    const { client, currentVersion, t } = this.#options;
    try {
      // The offer may be the stored one of an earlier run.
      const release = await (this.#release ?? client.getLatestVersion());
      // A release fetched just now has not been compared yet: the feed may have gone back to the
      // installed version since the offer was stored.
      if (!isNewerVersion(release.version, currentVersion)) throw new Error(t('update.alreadyLatest'));
      const file = await client.download(release, signal, (progress) => {
        if (!signal.aborted) this.#broadcastStatus({ status: 'downloading', progress });
      });
      // A cancel can arrive when the file is already complete; without this line it would still be
      // announced as downloaded.
      signal.throwIfAborted();
      this.#download = undefined;
      this.#markDownloaded(release.version, file);
    } catch (error) {
      // Returns before the field is cleared, since it may already belong to the next download.
      // Callers that joined see a normal end.
      if (signal.aborted) return console.info('Update download cancelled');
      console.error('Download update failed:', errorMessage(error));
      this.#download = undefined;
      this.#broadcastStatus({ status: 'error', error: errorMessage(error) });
      throw error;
    }
  }

  #markDownloaded(version: string, file: PendingInstaller): void {
    console.info('Update downloaded');
    const update: DownloadedUpdate = { version, file };
    this.#downloaded = update;
    this.#broadcastStatus({ status: 'downloaded', version });
    // Success clears this field, but only after an await and thus after this assignment. A failed
    // preparation stays, so installing the same update fails at once until it is downloaded or
    // restored anew.
    if (this.#options.installer.prepare) update.preparation = this.#prepare(update);
  }

  /**
   * A failure becomes false and not a rejection, because nobody may be waiting for the promise
   * yet.
   */
  async #prepare(update: DownloadedUpdate): Promise<boolean> {
    const { installer, isPackaged, t } = this.#options;
    const { version, file } = update;
    try {
      await installer.prepare?.(file.path);
      console.info('[auto-update] Native Squirrel update ready; continuing install', { version });
      recordAutoUpdateEvent(this.#options, 'native-install-ready', version);
      update.preparation = undefined;
      return true;
    } catch (cause) {
      const error = isPackaged ? errorMessage(cause) : describeDevelopmentError(errorMessage(cause));
      console.error('[auto-update] Native updater readiness failed', { error, version });
      recordAutoUpdateEvent(this.#options, 'native-install-error', version);
      // A hand-over that waits for it reports the failure itself.
      if (!this.#installing) this.#broadcastStatus({ status: 'error', error: t('update.errors.prepareInstallFailed') });
      return false;
    }
  }

  async #waitUntilPrepared({ version, preparation }: DownloadedUpdate): Promise<void> {
    // Either the installer needs no preparation or it has already succeeded.
    if (!preparation) return;
    const { t } = this.#options;
    const timeoutMs = MAC_NATIVE_INSTALL_READY_TIMEOUT_MS;
    const facts = { platform: process.platform, timeoutMs, version };
    console.info('[auto-update] macOS install requested before native readiness; waiting for native updater', facts);
    this.#broadcastStatus({ status: 'preparing-install', version });

    const limit = Promise.withResolvers<'late'>();
    // Leaving the method in any way disposes of the timer, so it does not linger when the
    // preparation wins.
    using _timer = setTimeout(() => limit.resolve('late'), timeoutMs);
    // Losing the race ends only the waiting. The preparation runs on, and a later attempt can wait
    // for it for another minute.
    const outcome = await Promise.race([preparation, limit.promise]);
    if (outcome === false) throw new Error(t('update.errors.prepareInstallFailed'));
    if (outcome !== 'late') return;
    console.warn('[auto-update] Timed out waiting for native Squirrel update readiness', facts);
    recordAutoUpdateEvent(this.#options, 'native-install-timeout', version);
    throw new Error(t('update.errors.prepareInstallTimeout'));
  }

  async #install(): Promise<void> {
    const { client, installer, backend, quit, t } = this.#options;
    const update = this.#downloaded;
    if (!update) throw new Error(t('update.errors.prepareInstallFailed'));
    await this.#waitUntilPrepared(update);
    // The file may have changed on disk since it was downloaded. It is checked before the backend
    // stops, so a bad file interrupts nothing.
    if (!(await client.isCached(update.file))) throw new Error(t('update.errors.downloadIntegrity'));
    // A check that began meanwhile may have found the release withdrawn.
    if (this.#downloaded !== update) throw new Error(t('update.errors.prepareInstallFailed'));

    const { version } = update;
    let step = 'pre-install cleanup';
    try {
      console.info('Running pre-install cleanup before quitAndInstall...');
      await backend.stop();
      step = 'quitAndInstall handoff';
      console.info('Quitting and installing update...');
      await installer.handOver(update.file.path);
    } catch (error) {
      console.error(`[auto-update] ${step} failed`, { error, platform: process.platform, version });
      // Also tried when stop itself failed, as the backend may be partly down. A failure here is
      // only logged, so that the first error is the one passed on as the cause.
      await backend.resume().catch(logFailure('[auto-update] Failed to start the backend again:'));
      throw new Error(t('update.errors.prepareInstallFailed'), { cause: error });
    }
    // Recorded before quit, after which the process may not get to write anything.
    recordAutoUpdateEvent(this.#options, 'quit-and-install', version);
    quit();
  }

  #broadcastStatus(record: AutoUpdateStatus): void {
    const options = this.#options;
    // Advanced before onStatus, so a listener that asks for the snapshot sees the new state.
    this.#snapshot = advanceSnapshot(this.#snapshot, record);
    const isCheckResult = record.status === 'available' || record.status === 'not-available';
    // Only check results outlast a restart; progress and errors concern this run alone.
    if (isCheckResult && options.isPackaged) saveAvailability(options, record);
    recordAutoUpdateEvent(options, record.status, record.version);
    options.onStatus(record);
  }
}

/**
 * Gives the state that a late window should see, which is not always the last status. After an
 * offer of 2.3.0, a progress record without a version takes 2.3.0 from the snapshot, and a cancel
 * turns it back into 'available' with that version.
 */
function advanceSnapshot(last: AutoUpdateStatus | undefined, record: AutoUpdateStatus): AutoUpdateStatus | undefined {
  switch (record.status) {
    case 'checking':
      // A running check, like a failed one, does not take away an offer that is already known.
      return last;
    case 'available':
      return record;
    case 'not-available':
      return undefined;
    case 'downloading':
    case 'downloaded':
    case 'preparing-install':
      return withoutAbsent({ ...record, version: record.version ?? last?.version });
    case 'cancelled':
      return last && { ...last, status: 'available' };
    case 'error':
      // A window that opened later would else wait for a download or a restart that never comes.
      return last?.status === 'downloading' || last?.status === 'preparing-install'
        ? { ...last, status: 'available' }
        : last;
  }
}

function toOffer({ version, releaseDate, releaseNotes }: Manifest): UpdateOffer {
  return withoutAbsent({ version, releaseDate, releaseNotes });
}

/**
 * The result goes to the log only; windows get the translated message. Other errors pass through
 * unchanged.
 */
function describeDevelopmentError(message: string): string {
  if (!/Could not locate update bundle/i.test(message)) return message;
  return `[dev] Download succeeded; install cannot complete in dev mode (the install step requires a packaged build). Original error: ${message}`;
}

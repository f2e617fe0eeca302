/*
 * Connects the windows' update calls to one updater, which is loaded only when a call or the
 * periodic check needs it. The feed address and the automatic switch are settled once, during
 * setup. Calls on `update` go to the updater's release check and manual downloads, calls on
 * `autoUpdate` to its service. Each call passes through `getUpdater`, except those that can be
 * answered without a feed. The flag `isInstalling` is shared between the hand-over to an installer
 * and the caller of this bridge.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { getStandardFolder, type Lifecycle } from '../../../runtime/index.ts';
import type { BackendState } from '../../backend/process/state.ts';
import { answerSuccess } from '../../base/bridge/ok-answer.ts';
import { onFirstUse } from '../../base/launch/on-first-use.ts';
import { logFailure } from '../../base/log/failures.ts';
import { resolveUpdateFeedUrl } from './feed.ts';
import type { Updater } from './updater.ts';

/** Answers the windows' calls about updates. The updater itself is loaded at first use, and never without a feed. */
export function initUpdateBridge(
  lifecycle: Pick<Lifecycle, 'on' | 'quit' | 'startEnvironment'>,
  backend: Pick<BackendState, 'stop' | 'resume'>,
  readLanguage: () => Promise<string>,
) {
  const { update, autoUpdate } = ipcBridge;
  const feedUrl = resolveUpdateFeedUrl();
  // With a feed but `CI` set to "true", this is false: the updater still loads for a window's
  // call, but is neither initialized nor started on periodic checks.
  const isAutomatic = feedUrl !== undefined && !isAutoUpdateDisabled(process.env);
  const { get: getUpdater } = onFirstUse(loadUpdater);
  let isInstalling = false;

  function quitToInstall(): void {
    // Set before the quit begins, so that whoever asks during it already gets true.
    isInstalling = true;
    lifecycle.quit();
  }

  async function followLanguage() {
    return (await import('../../base/language/translator.ts')).switchLanguage(await readLanguage());
  }

  async function loadUpdater(): Promise<Updater> {
    if (!feedUrl) throw new Error((await followLanguage())('update.errors.channelUnavailable'));
    const [{ createUpdater }, t] = await Promise.all([import('./updater.ts'), followLanguage()]);
    const updater = createUpdater(feedUrl, t, lifecycle.startEnvironment, { backend, quit: quitToInstall });
    if (isAutomatic) updater.service.initialize();
    // Registered only once an updater exists, so quitting never loads one just to reset it.
    lifecycle.on('will-quit', () => updater.service.reset());
    return updater;
  }

  /** The person may have chosen another language since the updater was made. */
  async function getUpdaterForCheck(): Promise<Updater> {
    // Only the switch of language matters here; the translate function that comes back is dropped.
    await followLanguage();
    return getUpdater();
  }

  // Needs no updater, so it also answers where there is no feed.
  update.consumeInstallerLastFailure.provider(() =>
    answerSuccess(async () => {
      const { consumeInstallerLastFailure } = await import('./installer-marker.ts');
      return consumeInstallerLastFailure(getStandardFolder('appData')) ?? null;
    }, null),
  );
  update.check.provider((request) =>
    answerSuccess(async () => (await getUpdaterForCheck()).checkRelease(request?.includePrerelease === true)),
  );
  update.download.provider((request) => answerSuccess(async () => (await getUpdater()).downloads.start(request ?? {})));
  update.cancelDownload.provider((request) =>
    answerSuccess(async () => void (await getUpdater()).downloads.cancel(request?.downloadId)),
  );

  autoUpdate.getStatus.provider(() =>
    answerSuccess(async () => {
      // Without this, `loadUpdater` would throw, and a missing feed would show as an error instead
      // of an empty status.
      if (!feedUrl) return { status: null };
      const { service, installFailure } = await getUpdater();
      return { status: service.getStatusSnapshot() ?? null, installFailure };
    }),
  );
  autoUpdate.check.provider(async (request) => {
    const { data: updateInfo, ...outcome } = await answerSuccess(async () => {
      const { service } = await getUpdaterForCheck();
      // Passed before every check, so a request without the flag sends false and an earlier choice
      // does not linger.
      service.setAllowPrerelease(request?.includePrerelease === true);
      return service.checkForUpdates();
    });
    return { ...outcome, data: updateInfo && { updateInfo } };
  });
  autoUpdate.restoreDownloaded.provider(() =>
    answerSuccess(async () => (await getUpdater()).service.restoreDownloadedUpdateIfAvailable(), { ready: false }),
  );
  autoUpdate.download.provider(() =>
    answerSuccess(async () => void (await (await getUpdater()).service.downloadUpdate())),
  );
  autoUpdate.cancelDownload.provider(() =>
    answerSuccess(async () => {
      // Without a feed there is no service to report the end, so the bridge tells the windows
      // itself.
      if (feedUrl) (await getUpdater()).service.cancelDownload();
      else autoUpdate.status.emit({ status: 'cancelled' });
      return undefined;
    }),
  );
  autoUpdate.quitAndInstall.provider(async () => (await getUpdater()).service.quitAndInstall());

  /** Once the window is there. */
  function startChecking(): void {
    if (!feedUrl && process.env.ORVEL_REZU_UPDATE_FEED_URL?.trim()) {
      console.warn('[auto-update] ORVEL_REZU_UPDATE_FEED_URL is not a plain HTTPS address, and is ignored');
    }
    if (!feedUrl) console.info('[auto-update] This product has no configured update channel');
    if (!isAutomatic) {
      console.info('[Orvel Rure] Auto-updater unavailable or disabled by runtime guard');
      return;
    }
    // Nobody waits for this, so a failure to load is logged here and goes no further.
    getUpdater()
      .then(({ service }) => service.startPeriodicUpdateChecks())
      .catch(logFailure('[App] Failed to initialize autoUpdaterService:'));
  }

  // A function, because the flag changes after this return; a plain value would stay false.
  return { startChecking, isInstalling: () => isInstalling };
}

function isAutoUpdateDisabled(env: NodeJS.ProcessEnv): boolean {
  // "1" counts in these four, "true" only in `CI` and `GITHUB_ACTIONS`: `KESTUI_E2E_TEST=true`
  // disables nothing.
  const switches = [env.ORVEL_REZU_DISABLE_AUTO_UPDATE, env.KESTUI_DISABLE_AUTO_UPDATE, env.KESTUI_E2E_TEST, env.CI];
  return switches.includes('1') || [env.CI, env.GITHUB_ACTIONS].includes('true');
}

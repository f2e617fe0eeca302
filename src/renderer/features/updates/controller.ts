import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { AutoUpdateStatus, ManualDownloadProgress, UpdateCheckResult } from '../../../common/records/update.ts';
import { leaveApplication } from '../../base/forms/unsaved.ts';
import { formatBytesPerSecond } from '../../base/language/format.ts';
import { i18n } from '../../base/language/i18n.ts';
import { readStored } from '../../base/platform/local-storage.ts';
import { dispatchPageEvent, onPageEvent } from '../../base/platform/page-events.ts';
import { createStore } from '../../base/react/store.ts';
import { getErrorMessage } from '../../base/values/error-message.ts';
import { generateId } from '../../base/values/id.ts';
import { setUpdateBadgeState } from '../../state/updates/update-badge.ts';
import { checkForAppUpdate } from './check.ts';
import {
  createUpdateModalState,
  getVersionLabel,
  isUnderWay,
  type UpdateEvent,
  type UpdateModalState,
  type UpdateProgress,
  type UpdateTask,
  updateModalReducer,
} from './state.ts';

const { update, autoUpdate, shell } = ipcBridge;

export type UpdateActions = ReturnType<typeof createUpdateController>['actions'];

/** Joins the dialog's state to the host and to the rest of the window. */
export function createUpdateController(fallbackVersion: string) {
  const store = createStore(createUpdateModalState(fallbackVersion));
  let isRestoring = false;
  /** An offer that came during the restore, which may yet find it downloaded. */
  let heldOffer: AutoUpdateStatus | undefined;
  /** Progress that was on its way at a cancel would else be taken for a download to adopt. */
  let pendingCancels = 0;

  function dispatch(event: UpdateEvent): void {
    const before = store.get();
    const { state, effects } = updateModalReducer(before, event);
    store.set(state);
    announce(before, state);
    for (const effect of effects) void (effect.type === 'cancelDownload' ? cancelTask(effect.task) : loadReleaseInfo());
  }

  async function cancelTask({ kind, id }: UpdateTask): Promise<void> {
    pendingCancels += 1;
    const call =
      kind === 'auto' ? autoUpdate.cancelDownload.invoke() : update.cancelDownload.invoke({ downloadId: id });
    await call.catch(warn('Cancel update download error:'));
    pendingCancels -= 1;
  }

  async function loadReleaseInfo(): Promise<void> {
    const answer = await update.check
      .invoke({ includePrerelease: includesPrerelease() })
      .catch(warn('Manual release info check error:'));
    const updateInfo = answer?.success ? answer.data?.latest : undefined;
    dispatch(updateInfo ? { type: 'manualReleaseInfoLoaded', updateInfo } : { type: 'manualReleaseInfoFailed' });
  }

  function takeStatus(record: AutoUpdateStatus): void {
    const { status, version = '', currentVersion = fallbackVersion, releaseNotes, progress, error } = record;
    if (status === 'available') {
      if (isRestoring) heldOffer = record;
      else dispatch({ type: 'autoStatusAvailable', version, currentVersion, releaseNotes });
    } else if (status === 'downloading' && progress && pendingCancels === 0) {
      const shown = toProgress(progress.percent, progress.transferred, progress.total, progress.bytesPerSecond);
      const isKnown = store.get().activeTask?.kind === 'auto';
      dispatch(
        isKnown
          ? { type: 'autoProgress', progress: shown }
          : { type: 'autoDownloadingRestored', version, progress: shown },
      );
    } else if (status === 'downloaded') dispatch({ type: 'autoDownloaded' });
    else if (status === 'preparing-install') dispatch({ type: 'autoPreparingInstall', version });
    else if (status === 'error') dispatch({ type: 'autoError', message: error || i18n.t('update.downloadFailed') });
  }

  function takeManualProgress(report: ManualDownloadProgress): void {
    const { downloadId, status, file_path: filePath } = report;
    const progress = toProgress(report.percent, report.receivedBytes, report.totalBytes, report.bytesPerSecond);
    const error = report.error || i18n.t('update.downloadFailed');
    dispatch({ type: 'manualProgress', downloadId, status, progress, filePath, error });
  }

  function takeForeignResult(result: UpdateCheckResult | null): void {
    if (result?.kind !== 'available') return;
    dispatch(isUnderWay(store.get().status) ? { type: 'openRequested' } : { type: 'checkAvailable', found: result });
  }

  function open(): void {
    const { status } = store.get();
    dispatch({ type: 'openRequested' });
    if (status !== 'available' && !isUnderWay(status)) void checkForUpdates();
  }

  async function checkForUpdates(): Promise<void> {
    dispatch({ type: 'checkStarted' });
    const result = await checkForAppUpdate(includesPrerelease(), fallbackVersion, i18n.t('update.checkFailed'));
    if (result.kind === 'error') dispatch({ type: 'checkError', message: result.message });
    else if (result.kind === 'available') dispatch({ type: 'checkAvailable', found: result });
    else dispatch({ type: 'checkUpToDate', found: result });
  }

  async function downloadAutomatically(): Promise<void> {
    dispatch({ type: 'autoDownloadStarted' });
    const { success, msg } = await autoUpdate.download.invoke().catch(toRefusal);
    if (!success) dispatch({ type: 'autoError', message: msg || i18n.t('update.downloadStartFailed') });
  }

  async function downloadByHand(): Promise<void> {
    const asset = store.get().updateInfo?.recommendedAsset;
    if (!asset) return;
    const downloadId = generateId(8);
    dispatch({ type: 'manualDownloadStarted', downloadId });
    const request = { downloadId, url: asset.url, file_name: asset.name, sha512: asset.sha512 };
    const { success, msg, data } = await update.download.invoke(request).catch(toRefusal);
    if (success && data)
      dispatch({ type: 'manualDownloadReady', downloadId: data.downloadId, filePath: data.file_path });
    else dispatch({ type: 'checkError', message: msg || i18n.t('update.downloadStartFailed') });
  }

  async function quitAndInstall(): Promise<void> {
    const { downloadPath } = store.get();
    if (downloadPath) await showFailureOf(openInstaller(downloadPath));
    else await leaveApplication(install);
  }

  /** Where no program takes such a file, the person can still install it by hand. */
  function openInstaller(path: string): Promise<void> {
    return shell.openFile.invoke(path).catch(() => shell.showItemInFolder.invoke(path));
  }

  async function install(): Promise<void> {
    const state = store.get();
    if (state.status === 'preparing-install') return;
    dispatch({ type: 'autoPreparingInstall', version: getVersionLabel(state) });
    await autoUpdate.quitAndInstall.invoke().catch(() => {
      if (store.get().status !== 'preparing-install') return;
      dispatch({ type: 'autoError', message: i18n.t('update.errors.prepareInstallFailed') });
    });
  }

  function showFailureOf(opening: Promise<void>): Promise<void> {
    return opening.catch((error: unknown) => dispatch({ type: 'checkError', message: getErrorMessage(error) }));
  }

  async function restoreDownloaded(): Promise<void> {
    isRestoring = true;
    const answer = await autoUpdate.restoreDownloaded.invoke().catch(warn('Restore downloaded auto-update error:'));
    const offer = heldOffer;
    isRestoring = false;
    heldOffer = undefined;
    const {
      ready,
      version,
      currentVersion = fallbackVersion,
      releaseNotes,
      size,
    } = (answer?.success && answer.data) || {};
    if (ready && version) dispatch({ type: 'autoDownloadedRestored', version, currentVersion, releaseNotes, size });
    else if (offer) takeStatus(offer);
  }

  /** Takes up where the host stands, and listens until the returned function is called. */
  function start(): () => void {
    let hasHeardStatus = false;
    update.consumeInstallerLastFailure.invoke().then(({ success, data: marker }) => {
      if (success && marker) dispatch({ type: 'installerLastFailureConsumed', marker });
    }, warn('Consume installer last failure marker error:'));

    const listeners = [
      update.open.on(open),
      onPageEvent('kestui-open-update-modal', open),
      onPageEvent('tray:check-update', open),
      onPageEvent('kestui-update-available', takeForeignResult),
      update.downloadProgress.on(takeManualProgress),
      autoUpdate.status.on((record) => {
        hasHeardStatus = true;
        takeStatus(record);
      }),
    ];
    autoUpdate.getStatus.invoke().then(({ success, data }) => {
      if (success && data?.installFailure) dispatch({ type: 'installationFailed', failure: data.installFailure });
      if (success && data?.status && !hasHeardStatus) takeStatus(data.status);
    }, warn('Read update status error:'));
    void restoreDownloaded();

    return () => {
      for (const stopListening of listeners) stopListening();
    };
  }

  const actions = {
    checkForUpdates,
    quitAndInstall,
    startDownload: () => (store.get().autoUpdateAvailable ? downloadAutomatically() : downloadByHand()),
    cancelDownload: () => dispatch({ type: 'cancelDownloadRequested' }),
    dismiss: () => dispatch({ type: 'dismissRequested' }),
    minimize: () => dispatch({ type: 'minimizeRequested' }),
    restore: () => dispatch({ type: 'restoreRequested' }),
    openReleasePage(): void {
      const url = store.get().releasePageUrl;
      if (url) shell.openExternal.invoke(url).catch((error) => console.error('Failed to open release page:', error));
    },
    viewInstallerLastFailureLog(): void {
      const { installerLastFailure, installFailure } = store.get();
      const path = (installerLastFailure ?? installFailure)?.logPath;
      if (path) void showFailureOf(shell.showItemInFolder.invoke(path));
    },
  };
  return { store, start, actions };
}

function announce(before: UpdateModalState, state: UpdateModalState): void {
  const { status, downloadPath } = state;
  const version = getVersionLabel(state);
  if (status === before.status && version === getVersionLabel(before) && downloadPath === before.downloadPath) return;

  const isPending = status === 'available' || isUnderWay(status);
  setUpdateBadgeState(isPending ? { status, version } : { status: 'idle', version: '' });
  if ((status === 'downloaded' || status === 'preparing-install') && version) {
    const ready = {
      ready: true,
      version,
      filePath: downloadPath || undefined,
      preparing: status === 'preparing-install',
    };
    dispatchPageEvent('kestui-update-ready-state-changed', ready);
  } else if (status === 'available' || status === 'idle' || status === 'error') {
    dispatchPageEvent('kestui-update-ready-state-changed', { ready: false, version: '' });
  }
}

function includesPrerelease(): boolean {
  return readStored('update.includePrerelease') === 'true';
}

function toProgress(percent = 0, transferred = 0, total = 0, bytesPerSecond = 0): UpdateProgress {
  return {
    percent: Math.round(percent),
    transferred,
    total,
    speed: formatBytesPerSecond(bytesPerSecond, i18n.language),
  };
}

function toRefusal(error: unknown) {
  return { success: false, msg: getErrorMessage(error), data: undefined };
}

function warn(text: string): (error: unknown) => undefined {
  return (error) => void console.warn(text, error);
}

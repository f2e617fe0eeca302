/*
 * Decides how the update dialog moves from one status to the next, for automatic and manual
 * downloads alike. `updateModalReducer` asks `decideChange` for a partial change, lays it over the
 * state and returns it with the effects that the caller has to carry out; nothing here does I/O.
 * The changes are spread from shared constants, where a later spread wins, so their order matters.
 * `activeTask` decides whether progress and completion still count, which lets late events of an
 * ended download fall away.
 */
import type {
  AvailableUpdate,
  FoundRelease,
  InstallerLastFailureMarker,
  InstallFailure,
  ManualDownloadProgress,
  ManualUpdateRelease,
  UpdateOffer,
} from '../../../common/records/update.ts';

export type UpdateModalStatus =
  | 'idle'
  | 'checking'
  | 'available'
  | 'upToDate'
  | 'error'
  | 'downloading'
  | 'downloaded'
  | 'preparing-install'
  | 'installer-last-failure';

/**
 * The automatic task has the fixed id `auto`, while a manual one carries the download's id, by
 * which its progress is matched.
 */
export type UpdateTask = { kind: 'auto' | 'manual'; id: string };

export interface UpdateProgress {
  /** A whole number. */
  percent: number;
  transferred: number;
  total: number;
  /** The speed as it is shown. */
  speed: string;
}

export interface UpdateModalState extends AvailableUpdate {
  visible: boolean;
  status: UpdateModalStatus;
  errorMsg: string;
  /** The file of the manual download. */
  downloadPath: string;
  /**
   * Set while a download runs and cleared when it completes, fails or is cancelled.
   */
  activeTask?: UpdateTask;
  progress: UpdateProgress;
  /**
   * `mini` is entered only by minimising during a download.
   */
  presentation: 'card' | 'mini';
  releaseNotesStatus: 'idle' | 'loading' | 'loaded' | 'failed';
  installerLastFailure?: InstallerLastFailureMarker;
  /** Held back while an update is under way. */
  pendingInstallerLastFailure?: InstallerLastFailureMarker;
  /** Stands beside the update that it concerns, until that is tried again. */
  installFailure?: InstallFailure;
}

type Offered = UpdateOffer & { currentVersion?: string };

interface ManualProgress extends Pick<ManualDownloadProgress, 'downloadId' | 'status' | 'error'> {
  progress: UpdateProgress;
  filePath?: string;
}

export type UpdateEvent =
  | { type: 'checkStarted' | 'openRequested' | 'dismissRequested' | 'minimizeRequested' | 'restoreRequested' }
  | { type: 'cancelDownloadRequested' | 'autoDownloadStarted' | 'autoDownloaded' | 'manualReleaseInfoFailed' }
  | { type: 'checkAvailable'; found: AvailableUpdate }
  | { type: 'checkUpToDate'; found: FoundRelease }
  | { type: 'checkError' | 'autoError'; message: string }
  | ({ type: 'autoStatusAvailable' } & Offered)
  | ({ type: 'autoDownloadedRestored'; size?: number } & Offered)
  | { type: 'manualReleaseInfoLoaded'; updateInfo: ManualUpdateRelease }
  | { type: 'manualDownloadStarted'; downloadId: string }
  | { type: 'manualDownloadReady'; downloadId: string; filePath: string }
  | ({ type: 'manualProgress' } & ManualProgress)
  | { type: 'autoProgress'; progress: UpdateProgress }
  | { type: 'autoDownloadingRestored'; version?: string; progress: UpdateProgress }
  | { type: 'autoPreparingInstall'; version?: string }
  | { type: 'installerLastFailureConsumed'; marker: InstallerLastFailureMarker }
  | { type: 'installationFailed'; failure: InstallFailure };

/**
 * Work for the caller. The reducer only describes it and so stays free of side effects.
 */
export type UpdateEffect = { type: 'loadManualReleaseInfoForDisplay' } | { type: 'cancelDownload'; task: UpdateTask };

type Change = Partial<UpdateModalState>;

const NO_PROGRESS: UpdateProgress = { percent: 0, transferred: 0, total: 0, speed: '' };
const AUTO_TASK: UpdateTask = { kind: 'auto', id: 'auto' };
const SHOWN: Change = { visible: true, presentation: 'card' };
/**
 * The keys are written out as undefined on purpose: a spread overwrites only the keys it has, so
 * leaving them out would keep the old markers.
 */
const NO_MARKERS: Change = { installerLastFailure: undefined, pendingInstallerLastFailure: undefined };
/**
 * Clears what earlier failures left behind and shows the card. It does not touch `activeTask`,
 * `progress` or `downloadPath`.
 */
const AFRESH: Change = { ...SHOWN, ...NO_MARKERS, errorMsg: '', installFailure: undefined };
/**
 * Leaves `pendingInstallerLastFailure` in place, so a marker that waits outlives the end of the
 * download.
 */
const TASK_ENDED: Change = { activeTask: undefined, installerLastFailure: undefined };
/** Without the file of an earlier manual download, which "Restart Now" would open in place of the new one. */
const DOWNLOADING: Change = { status: 'downloading', presentation: 'card', downloadPath: '' };

export function createUpdateModalState(currentVersion: string): UpdateModalState {
  return {
    visible: false,
    status: 'idle',
    autoUpdateAvailable: false,
    currentVersion,
    releasePageUrl: '',
    errorMsg: '',
    downloadPath: '',
    progress: NO_PROGRESS,
    presentation: 'card',
    releaseNotesStatus: 'idle',
  };
}

/**
 * The effects are drawn from the state before the change: cancelling clears `activeTask`, yet the
 * effect still has to name the task. When the event does not apply, the same state object is
 * returned, so a comparison by identity sees no change.
 */
export function updateModalReducer(state: UpdateModalState, event: UpdateEvent) {
  const change = decideChange(state, event);
  const effects: UpdateEffect[] = [];
  if (event.type === 'autoStatusAvailable') effects.push({ type: 'loadManualReleaseInfoForDisplay' });
  if (event.type === 'cancelDownloadRequested' && state.activeTask) {
    effects.push({ type: 'cancelDownload', task: state.activeTask });
  }
  return { state: change ? { ...state, ...change } : state, effects };
}

/** The new version that the dialog names. */
export function getVersionLabel({ autoUpdateAvailable, autoUpdateInfo, updateInfo }: UpdateModalState): string {
  // `||` also passes over an empty version. When no automatic update is available the release
  // found by hand is named first, and the automatic one is only the fallback.
  return (autoUpdateAvailable ? autoUpdateInfo : updateInfo)?.version || autoUpdateInfo?.version || '';
}

/**
 * The text of the release wins over the notes of the automatic update; an empty text counts as
 * none.
 */
export function getReleaseNotes({ updateInfo, autoUpdateInfo }: Partial<AvailableUpdate>): string {
  return updateInfo?.body || autoUpdateInfo?.releaseNotes || '';
}

/**
 * Counts `downloaded` and `preparing-install` too, although the task has ended by then and
 * `activeTask` no longer tells.
 */
export function isUnderWay(status: UpdateModalStatus): boolean {
  return status === 'downloading' || status === 'downloaded' || status === 'preparing-install';
}

/** Nothing when the event does not apply. */
function decideChange(state: UpdateModalState, event: UpdateEvent): Change | undefined {
  const { status, activeTask, progress } = state;
  const isAutoTask = activeTask?.kind === 'auto';
  switch (event.type) {
    case 'openRequested':
    case 'restoreRequested':
      return SHOWN;
    // Only hides the card. Status and task stay, so a running download goes on and can be shown
    // again.
    case 'dismissRequested':
      return { visible: false, presentation: 'card' };
    case 'minimizeRequested':
      return status === 'downloading' ? { visible: true, presentation: 'mini' } : undefined;

    // A new check drops old errors and both markers, but keeps the versions found before until the
    // result replaces them.
    case 'checkStarted':
      return { ...AFRESH, status: 'checking', releaseNotesStatus: 'idle' };
    case 'checkAvailable':
      // The notes are judged by what this check found alone, not by what the state still holds.
      return { ...AFRESH, ...takeAvailable(event.found), status: 'available', ...judgeNotes(event.found) };
    case 'checkUpToDate':
      return { ...AFRESH, ...takeRelease(event.found), status: 'upToDate', releaseNotesStatus: 'idle' };
    case 'checkError':
      return { ...AFRESH, status: 'error', errorMsg: event.message };
    // Without notes the status is `loading`, because the reducer sends the effect that loads the
    // release along with this event.
    case 'autoStatusAvailable':
      return {
        ...takeOffer(state, event),
        status: 'available',
        releaseNotesStatus: event.releaseNotes ? 'loaded' : 'loading',
      };
    // The new release is merged in before the judgement, so notes of the automatic update still
    // count when the release has no text.
    case 'manualReleaseInfoLoaded': {
      const { updateInfo } = event;
      return { updateInfo, releasePageUrl: updateInfo.htmlUrl, ...judgeNotes({ ...state, updateInfo }) };
    }
    case 'manualReleaseInfoFailed':
      return judgeNotes({ autoUpdateInfo: state.autoUpdateInfo });

    // `visible` is left as it is. Progress goes back to zero, or the percentage of an earlier
    // download would hold the new one up, since `advance` never lowers it.
    case 'autoDownloadStarted':
      return { ...DOWNLOADING, activeTask: AUTO_TASK, installerLastFailure: undefined, progress: NO_PROGRESS };
    // Progress that arrives after a cancel finds no automatic task and cannot bring the download
    // back.
    case 'autoProgress':
      return isAutoTask ? { status: 'downloading', progress: advance(progress, event.progress) } : undefined;
    // Adopts a download that was already running. Its progress is taken as it stands and not
    // compared with the old one, and the task is set so that later `autoProgress` events count.
    case 'autoDownloadingRestored': {
      const adopted = { autoUpdateAvailable: true, activeTask: AUTO_TASK, progress: event.progress };
      return { ...DOWNLOADING, ...SHOWN, ...adopted, ...takeVersion(state, event.version) };
    }
    // Without a task there is nothing to complete here, and `autoDownloadedRestored` has to bring
    // the version. `presentation` is left alone, so a minimised download stays minimised.
    case 'autoDownloaded':
      return isAutoTask ? { ...TASK_ENDED, status: 'downloaded', progress: complete(progress) } : undefined;
    // A known size fills both byte figures: 500 gives 500 of 500 at 100 percent. Without one the
    // last known figures are completed.
    case 'autoDownloadedRestored': {
      const { size, releaseNotes } = event;
      return {
        ...takeOffer(state, event),
        ...TASK_ENDED,
        status: 'downloaded',
        downloadPath: '',
        progress: complete(size === undefined ? progress : { ...progress, transferred: size, total: size }),
        releaseNotesStatus: releaseNotes ? 'loaded' : state.releaseNotesStatus,
      };
    }
    case 'autoPreparingInstall':
      return { ...SHOWN, ...TASK_ENDED, ...takeVersion(state, event.version), status: 'preparing-install' };
    // After a download has finished `activeTask` is empty, so the two later statuses are tested by
    // name. In other statuses without an automatic task the error is dropped, and an offer stays
    // usable.
    case 'autoError':
      if (!isAutoTask && status !== 'preparing-install' && status !== 'downloaded') return undefined;
      // A marker that waited takes precedence over the message of this error, and also brings a
      // dismissed card back.
      if (state.pendingInstallerLastFailure) return showInstallerFailure(state.pendingInstallerLastFailure);
      // `visible` is not set, so an error does not reopen a card that was dismissed.
      return { ...TASK_ENDED, ...NO_MARKERS, status: 'error', errorMsg: event.message, presentation: 'card' };

    case 'manualDownloadStarted': {
      const task: UpdateTask = { kind: 'manual', id: event.downloadId };
      return { ...DOWNLOADING, activeTask: task, installerLastFailure: undefined, progress: NO_PROGRESS };
    }
    // The host may answer with the id of another download than the one asked for. The manual task
    // takes over that id, or its progress would no longer match: after `asked` is answered by
    // `joined`, only `joined` counts.
    case 'manualDownloadReady':
      return {
        downloadPath: event.filePath,
        activeTask: activeTask?.kind === 'manual' ? { ...activeTask, id: event.downloadId } : activeTask,
      };
    case 'manualProgress':
      return activeTask?.kind === 'manual' && activeTask.id === event.downloadId
        ? followManual(state, event)
        : undefined;
    // Goes back to the offer at once, without waiting for the host to confirm. With no task the
    // result is undefined and nothing changes.
    case 'cancelDownloadRequested':
      return activeTask && { ...AFRESH, ...TASK_ENDED, status: 'available', progress: NO_PROGRESS };

    // During an update the marker is only stored, so that it does not push the download off the
    // card; `autoError` may show it later.
    case 'installerLastFailureConsumed':
      return activeTask || isUnderWay(status)
        ? { pendingInstallerLastFailure: event.marker }
        : showInstallerFailure(event.marker);
    // The status stays as it is. The failure is kept beside it until a change that includes
    // `AFRESH` clears it.
    case 'installationFailed':
      return { installFailure: event.failure };
  }
}

/**
 * The caller has already matched the id, so the progress belongs to the active task. A completed
 * download without a path keeps the one that `manualDownloadReady` stored, and an error without a
 * text keeps the last message.
 */
function followManual(state: UpdateModalState, { status, progress, filePath, error }: ManualProgress): Change {
  switch (status) {
    case 'completed':
      return {
        ...TASK_ENDED,
        status: 'downloaded',
        progress: complete(progress),
        downloadPath: filePath || state.downloadPath,
      };
    case 'cancelled':
      return { ...TASK_ENDED, status: 'available', progress: NO_PROGRESS, presentation: 'card' };
    case 'error':
      return { ...TASK_ENDED, ...NO_MARKERS, status: 'error', errorMsg: error || state.errorMsg };
    case 'starting':
    case 'downloading':
      return { status: 'downloading', installerLastFailure: undefined, progress: advance(state.progress, progress) };
  }
}

/**
 * The marker is set after the spreads, because both of them clear it. A waiting copy is cleared as
 * well, so it is not shown a second time.
 */
function showInstallerFailure(marker: InstallerLastFailureMarker): Change {
  return {
    ...AFRESH,
    ...TASK_ENDED,
    status: 'installer-last-failure',
    installerLastFailure: marker,
    releaseNotesStatus: 'idle',
  };
}

function takeRelease({ currentVersion, updateInfo, releasePageUrl }: FoundRelease): Change {
  return { currentVersion, updateInfo, releasePageUrl };
}

function takeAvailable(found: AvailableUpdate): Change {
  return {
    ...takeRelease(found),
    autoUpdateAvailable: found.autoUpdateAvailable,
    autoUpdateInfo: found.autoUpdateInfo,
  };
}

/**
 * An offer that does not name the installed version keeps the known one.
 */
function takeOffer(state: UpdateModalState, { version, releaseNotes, currentVersion }: Offered): Change {
  return {
    ...SHOWN,
    ...NO_MARKERS,
    autoUpdateAvailable: true,
    currentVersion: currentVersion || state.currentVersion,
    autoUpdateInfo: { version, releaseNotes },
  };
}

/**
 * The info object is replaced whole, so the notes are carried over by hand. Without a version the
 * empty change leaves everything as it was.
 */
function takeVersion({ autoUpdateInfo }: UpdateModalState, version: string | undefined): Change {
  return version ? { autoUpdateInfo: { version, releaseNotes: autoUpdateInfo?.releaseNotes } } : {};
}

/** Notes that one path has delivered are not lost because the other has none. */
function judgeNotes(found: Partial<AvailableUpdate>): Change {
  return { releaseNotesStatus: getReleaseNotes(found) ? 'loaded' : 'failed' };
}

/**
 * Only the percentage is held up; the other figures follow the new report. From 34 percent, a
 * report of 30 percent with 30 bytes gives 34 percent with 30 bytes.
 */
function advance(last: UpdateProgress, next: UpdateProgress): UpdateProgress {
  return { ...next, percent: Math.max(last.percent, next.percent) };
}

/**
 * The larger byte figure is used: 99 of 100 becomes 100 of 100, while with a total of 0 the bytes
 * already counted remain.
 */
function complete(progress: UpdateProgress): UpdateProgress {
  return { ...progress, percent: 100, transferred: Math.max(progress.transferred, progress.total) };
}

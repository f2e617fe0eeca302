/*
 * Declares the typed bridge channels for updating the app, in one set for manual and one for
 * automatic updates. Providers are for requests that get an answer; emitters carry events such as
 * progress and status. The channel names are what ties these declarations to the other side of the
 * bridge, so a name must change on both sides together.
 */
import { bridge } from '../bridge/bridge.ts';
import type { SuccessAnswer } from '../records/host-answer.ts';
import type {
  AutoUpdateStatus,
  InstallerLastFailureMarker,
  InstallFailure,
  ManualDownloadProgress,
  ManualDownloadRequest,
  RestoredUpdate,
  UpdateCheck,
  UpdateOffer,
} from '../records/update.ts';

const { buildProvider, buildEmitter } = bridge;

/**
 * Shared by the checks of both sets; the flag may be left out.
 */
type CheckRequest = { includePrerelease?: boolean };

/** Updating by hand: the installer is downloaded, and the person runs it. */
export const update = {
  open: buildEmitter<{ source?: string }>('update.open'),
  check: buildProvider<SuccessAnswer<UpdateCheck>, CheckRequest>('update.check'),
  consumeInstallerLastFailure: buildProvider<SuccessAnswer<InstallerLastFailureMarker | null>>(
    'update.installer-last-failure.consume',
  ),
  download: buildProvider<SuccessAnswer<{ downloadId: string; file_path: string }>, ManualDownloadRequest>(
    'update.download',
  ),
  cancelDownload: buildProvider<SuccessAnswer, { downloadId?: string }>('update.download.cancel'),
  downloadProgress: buildEmitter<ManualDownloadProgress>('update.download.progress'),
};

/**
 * Here `cancelDownload` takes no id, unlike the manual one, which can name its download. The
 * answer of `getStatus` can hold a null status, which callers must handle before they read it.
 */
export const autoUpdate = {
  getStatus:
    buildProvider<SuccessAnswer<{ status: AutoUpdateStatus | null; installFailure?: InstallFailure }>>(
      'auto-update.status.get',
    ),
  check: buildProvider<SuccessAnswer<{ updateInfo: UpdateOffer }>, CheckRequest>('auto-update.check'),
  restoreDownloaded: buildProvider<SuccessAnswer<RestoredUpdate>>('auto-update.restore-downloaded'),
  download: buildProvider<SuccessAnswer>('auto-update.download'),
  cancelDownload: buildProvider<SuccessAnswer>('auto-update.download.cancel'),
  quitAndInstall: buildProvider('auto-update.quit-and-install'),
  status: buildEmitter<AutoUpdateStatus>('auto-update.status'),
};

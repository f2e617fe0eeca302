import { bridge } from '../bridge/bridge.ts';
import type { SuccessAnswer } from '../records/host-answer.ts';

const { buildProvider, buildEmitter } = bridge;

type CheckRequest = { includePrerelease?: boolean };
type Download = { downloadId: string };

export interface UpdateCheck {
  currentVersion: string;
  updateAvailable: boolean;
  latest?: { version: string; htmlUrl: string; assets: unknown[] };
}

export interface AutoUpdateStatus {
  status: string;
  version?: string;
}

/** Updating by hand: the installer is downloaded, and the person runs it. */
export const update = {
  open: buildEmitter<{ source?: string }>('update.open'),
  check: buildProvider<SuccessAnswer<UpdateCheck>, CheckRequest>('update.check'),
  consumeInstallerLastFailure: buildProvider<SuccessAnswer<unknown>>('update.installer-last-failure.consume'),
  download: buildProvider<
    SuccessAnswer<Download & { file_path: string }>,
    Download & { url: string; fallbackUrl?: string; file_name: string; sha512?: string }
  >('update.download'),
  cancelDownload: buildProvider<SuccessAnswer, Download>('update.download.cancel'),
  downloadProgress: buildEmitter<Download & { status: string; file_path?: string; error?: string }>(
    'update.download.progress',
  ),
};

export const autoUpdate = {
  getStatus: buildProvider<SuccessAnswer<AutoUpdateStatus>>('auto-update.status.get'),
  check: buildProvider<SuccessAnswer<{ updateInfo?: { version: string; releaseNotes?: string } }>, CheckRequest>(
    'auto-update.check',
  ),
  restoreDownloaded: buildProvider<SuccessAnswer<{ ready: boolean; version?: string; currentVersion?: string }>>(
    'auto-update.restore-downloaded',
  ),
  download: buildProvider<SuccessAnswer>('auto-update.download'),
  cancelDownload: buildProvider<SuccessAnswer>('auto-update.download.cancel'),
  quitAndInstall: buildProvider<SuccessAnswer>('auto-update.quit-and-install'),
  status: buildEmitter<AutoUpdateStatus>('auto-update.status'),
};

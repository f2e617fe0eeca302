export interface ReleaseAsset {
  name: string;
  url: string;
  size: number;
  /** Base64. An installer without it is never downloaded. */
  sha512?: string;
}

export interface ManualUpdateRelease {
  tagName: string;
  version: string;
  /** Empty when the release has no page. */
  htmlUrl: string;
  body?: string;
  publishedAt?: string;
  prerelease: boolean;
  draft: boolean;
  assets: ReleaseAsset[];
  recommendedAsset?: ReleaseAsset;
}

export interface UpdateCheck {
  currentVersion: string;
  updateAvailable: boolean;
  latest?: ManualUpdateRelease;
}

export interface ManualDownloadRequest {
  url?: string;
  fallbackUrl?: string;
  downloadId?: string;
  file_name?: string;
  sha512?: string;
}

export interface ManualDownloadProgress {
  downloadId: string;
  status: 'starting' | 'downloading' | 'completed' | 'cancelled' | 'error';
  receivedBytes: number;
  totalBytes?: number;
  percent?: number;
  bytesPerSecond?: number;
  file_path?: string;
  error?: string;
}

export interface UpdateOffer {
  version: string;
  releaseDate?: string;
  releaseNotes?: string;
}

export interface AutoUpdateProgress {
  bytesPerSecond: number;
  percent: number;
  transferred: number;
  total: number;
}

export interface AutoUpdateStatus extends Partial<UpdateOffer> {
  status:
    | 'checking'
    | 'available'
    | 'not-available'
    | 'downloading'
    | 'downloaded'
    | 'cancelled'
    | 'error'
    | 'preparing-install';
  currentVersion?: string;
  progress?: AutoUpdateProgress;
  error?: string;
}

/** The installer that an earlier run downloaded. */
export interface RestoredUpdate {
  ready: boolean;
  version?: string;
  currentVersion?: string;
  filePath?: string;
  releaseNotes?: string;
  size?: number;
}

/** An installation after which the old version is back. */
export interface InstallFailure {
  /** The last words of the installer. */
  reason: string;
  logPath: string;
}

/** What the Windows installer leaves behind when a silent update could not close the application. */
export interface InstallerLastFailureMarker {
  schemaVersion: 1;
  kind: 'app-cannot-be-closed';
  phase: 'customCheckAppRunning';
  silent: true;
  updated: true;
  retryCount: number;
  instDir: string;
  logPath: string;
  at: string;
  blockers?: unknown[];
}

export interface FoundRelease {
  currentVersion: string;
  /** The latest release of the manual path. */
  updateInfo?: ManualUpdateRelease;
  releasePageUrl: string;
}

export interface AvailableUpdate extends FoundRelease {
  /** The automatic path offers a newer version, and is then the one that downloads. */
  autoUpdateAvailable: boolean;
  autoUpdateInfo?: UpdateOffer;
}

/** What a window makes of the answers of both paths. */
export type UpdateCheckResult =
  | ({ kind: 'available' } & AvailableUpdate)
  | ({ kind: 'upToDate' } & FoundRelease)
  | { kind: 'error'; message: string };

export interface SystemFolders {
  cacheDir: string;
  /** The work folder. */
  rezuDir: string;
  logDir: string;
}

export interface SystemInfo extends SystemFolders {
  platform: string;
  arch: string;
}

export type GpuOverride = 'force-on' | 'force-off';

export interface GpuStatus {
  userOverride?: GpuOverride | null;
  autoDisabled: boolean;
  crashCount: number;
  lastCrashAt: number | null;
}

export interface CdpStatus {
  /** The bridge runs. */
  enabled: boolean;
  /** The setting when this run began, and as it is now. */
  startupEnabled: boolean;
  configEnabled: boolean;
  port: number | null;
  isDevMode: boolean;
}

export interface StartOnBootStatus {
  supported: boolean;
  enabled: boolean;
  isPackaged: boolean;
  platform: string;
}

export interface LogEntry {
  /** "error", "warn" or "debug"; anything else counts as info. */
  level: string;
  tag: string;
  message: string;
  data?: unknown;
}

export interface OpenDialogOptions {
  defaultPath?: string;
  properties?: ('openFile' | 'openDirectory' | 'multiSelections' | 'createDirectory')[];
  /** Extensions come without their dots. */
  filters?: { name: string; extensions: string[] }[];
}

export interface DeepLinkPayload {
  action: string;
  params: Record<string, unknown>;
}

export interface DesktopNotification {
  title: string;
  body: string;
  conversation_id?: string;
}

/** The kind of a component's failure that whoever needed it tells by themselves, with what the user can do. */
export const DOWNLOAD_FAILED = 'download_failed';

/** A change of a runtime component that the backend prepares for agents. */
export interface RuntimeStatus {
  phase: string;
  failure_kind?: string;
  resource: string;
  resource_id?: string;
  message?: string;
  scope: { id: string; kind: string };
}

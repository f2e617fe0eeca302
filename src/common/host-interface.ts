import type { BackendStartupFailureInfo } from './records/startup-failure.ts';

/** What the host gives a desktop page before its first script. A page without `hostAPI` runs in a browser. */

/** The one channel that carries all bridge traffic between host and windows, in both directions. */
export const ADAPTER_BRIDGE_EVENT_KEY = 'orvel:bridge-event';
/** The longest JSON text, in characters, that the host sends: room for a 40 MB image as a data URL. */
export const MAX_IPC_PAYLOAD_SIZE = 64 * 1024 * 1024;

export const CAPTURE_SCREENSHOT_CHANNEL = 'feedback:capture-screenshot';
export const REPORT_ERROR_CHANNEL = 'sentry:capture-event';
export const RECOVER_DATABASE_CHANNEL = 'backend:recover-corrupted-database';
export const BACKEND_STARTUP_STATE_CHANNEL = 'backend-startup-state';

/** The host's messages that become window events of the same names, with their `detail`. */
export interface TrayEventDetails {
  'tray:navigate-to-guid': undefined;
  'tray:navigate-to-conversation': { conversation_id: string };
  'tray:pause-all-tasks': undefined;
  'tray:check-update': undefined;
}

export const TRAY_EVENTS: readonly (keyof TrayEventDetails)[] = [
  'tray:navigate-to-guid',
  'tray:navigate-to-conversation',
  'tray:pause-all-tasks',
  'tray:check-update',
];

export interface FeedbackScreenshot {
  filename: string;
  /** The bytes of a PNG. */
  data: number[];
}

export interface HostApi {
  /** Completes when the host has delivered the event. */
  emit(name: string, data?: unknown): Promise<unknown>;
  /** `value` is the JSON text of a `BridgeEvent`. */
  on(callback: (message: { value: string }) => void): void;
  /** The local path of a dropped or pasted file; empty for one that lives only in memory. */
  getPathForFile?(file: File): Promise<string>;
  captureFeedbackScreenshot?(): Promise<FeedbackScreenshot | null>;
  /** Takes an event of Sentry's protocol. Only there when the host has a collector. */
  reportError?(event: object): Promise<unknown>;
  /** Fails unless the backend's start failed on a damaged database. */
  recoverCorruptedDatabase?(): Promise<void>;
  /** The system draws the window's frame and buttons, so the page draws none. */
  hasNativeFrame?: boolean;
  appVersion?: string;
  /** The locale of dates and times, such as "de_DE.UTF-8", where the system has one of its own for them. */
  timeLocale?: string;
}

export interface BackendStartupBridge {
  getState(): BackendStartupFailureInfo | null;
  /** The callback gets each failure, and null when the backend became ready. */
  subscribe(callback: (failure: BackendStartupFailureInfo | null) => void): () => void;
}

declare global {
  var hostAPI: HostApi | undefined;
  var __initialLanguage: string | undefined;
  var __backendStartupFailed: boolean | undefined;
  var __backendStartupFailure: BackendStartupFailureInfo | null | undefined;
  var __backendStartupBridge: BackendStartupBridge | undefined;
  /** In a desktop page the gateway's port; in the host the backend's own, published once it is known. */
  var __backendPort: number | undefined;
  /** Browser pages: the page is served by the remote-access server. */
  var __orvelRemoteAccess: boolean | undefined;
  /** Browser pages: connects the bridge again after a sign-in. */
  var __websocketReconnect: (() => void) | undefined;
  /** Host: the headers that tell the backend who calls. */
  var __orvelCoreHeaders: (() => Record<string, string>) | undefined;
}

/** The host interface of this page; nothing in a browser and in the host itself. */
export function getHostApi(): HostApi | undefined {
  return globalThis.hostAPI;
}

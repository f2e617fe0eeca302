import type { BackendStartupError } from './startup-error.ts';

export interface BackendApp {
  version: string;
  isPackaged: boolean;
  /** Given to the backend on top of the host's own environment. */
  env?: NodeJS.ProcessEnv;
}

export interface StartDirs {
  cacheDir: string;
  rezuDir: string;
  logDir: string;
}

export interface StartOptions {
  /** Keep a backend that is slow to answer, and resolve with the status still "starting". */
  allowPendingOnHealthTimeout?: boolean;
  onHealthTimeout?(error: BackendStartupError): unknown;
  /** A first backend that was kept after a health timeout has ended. */
  onPendingExit?(error: BackendStartupError): unknown;
  /** A slow backend has become ready after all, or a crashed one is back. Not called for an ordinary start. */
  onReady?(port: number): unknown;
  /** A backend that was ready has crashed for good. */
  onGivenUp?(error: BackendStartupError): unknown;
}

export interface LaunchFlags {
  recoverCorruptedDatabase?: boolean;
}

export type BackendStatus = 'stopped' | 'starting' | 'running' | 'error';

export interface StartRequest {
  dataDir: string;
  logDir?: string;
  dirs?: StartDirs;
  options?: StartOptions;
}

/** A crash restart asks for the same again, without these. */
export interface FirstStart extends StartRequest {
  preferredPort?: number;
  flags?: LaunchFlags;
}

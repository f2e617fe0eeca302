import type { StandardFolder } from '../../../runtime/index.ts';
import type { ForkOptions, WorkerProcess } from './worker.ts';

/** What host code needs of the machine, whether or not its process has a desktop. */
export interface PlatformServices {
  paths: {
    /** The user-data folder. */
    getDataDir(): string;
    getTempDir(): string;
    getHomeDir(): string;
    getLogsDir(): string;
    getAppPath(): string;
    isPackaged(): boolean;
    getSystemPath(name: StandardFolder): string | null;
    getName(): string;
    getVersion(): string;
    needsCliSafeSymlinks(): boolean;
  };
  worker: { fork(modulePath: string, args: readonly string[], options?: ForkOptions): WorkerProcess };
  /** The ids are null where sleep cannot be prevented. */
  power: {
    preventSleep(): number | null;
    preventDisplaySleep(): number | null;
    /** Whether the system has not refused it. */
    isHeld(id: number | null): boolean;
    allowSleep(id: number | null): void;
  };
  notification: { send(notice: { title: string; body: string; onClick?: () => void }): Promise<boolean> };
  network: { fetch: typeof fetch };
}

import type * as T from './types.ts';

export type * from './types.ts';

// Signatures only for the next minutes; each becomes a re-export.
/** Once a process. Turns SIGINT, SIGTERM and SIGHUP into `quit`. */
export declare function createLifecycle(): T.Lifecycle;
/** Undefined when another instance holds the folder; it has then been handed our arguments and `data`. */
export declare function acquireInstanceLock(folder: string, data?: Record<string, unknown>): Promise<T.InstanceLock | undefined>;
/** Also in ./find-browser.ts, which loads nothing else. */
export declare function findBrowser(options?: T.FindBrowserOptions): string | undefined;
export declare function hasDisplay(): boolean;
/** Takes about 0.2 s and opens no window: start it early, beside other work. */
export declare function startDesktop(options: T.DesktopOptions): Promise<T.Desktop>;
export declare function showOpenDialog(options: T.OpenDialogOptions): Promise<T.DialogResult>;
export declare function showSaveDialog(options: T.DialogOptions): Promise<T.DialogResult>;
/** False when the system has no notification service. */
export declare function showNotification(options: T.NotificationOptions): Promise<boolean>;
/** Undefined when the desktop has no tray. */
export declare function startTray(options: T.TrayOptions): Promise<T.Tray | undefined>;
export declare function onSystemResume(listener: () => void): T.Unsubscribe;
/** Returns the function that allows sleep again. */
export declare function keepAwake(kind: T.KeepAwakeKind, appName: string): () => void;
/** A link then starts the command with the link as its last argument (on macOS too), so it arrives as a second instance. */
export declare function registerUrlScheme(scheme: string, launcher: T.Launcher): Promise<void>;
/** macOS and Windows. */
export declare function isLoginItemEnabled(appId: string): Promise<boolean>;
/** Put an argument of your own into the command to recognise such a start, on macOS too. */
export declare function setLoginItem(launcher: T.Launcher, isEnabled: boolean): Promise<void>;
/** Language tags, best first; never empty. */
export declare function getSystemLanguages(): Promise<string[]>;
export declare function getStandardFolder(name: T.StandardFolder): string;
/** Where the system keeps an application's logs, when it has such a place (macOS). */
export declare function getLogsFolder(appName: string): string | undefined;

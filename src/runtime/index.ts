import type * as T from './types.ts';

export { startDesktop } from './desktop.ts';
export { findBrowser, hasDisplay } from './find-browser.ts';
export { acquireInstanceLock } from './instance-lock.ts';
export { createLifecycle } from './lifecycle.ts';
export { getLogsFolder, getStandardFolder } from './system/folders.ts';
export { getSystemLanguages } from './system/languages.ts';
export type * from './types.ts';

// Signatures only for the next minutes; each becomes a re-export.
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

import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';

/** Lets agents steer this page and no other; without an id, none. */
export function offerToAgents(webContentsId?: number): void {
  ipcBridge.application.reportBrowserWebContentsId.invoke({ webContentsId }).then(
    ({ success, msg }) => !success && msg && console.warn('[browser] agent control unavailable:', msg),
    (error: unknown) => console.warn('[browser] could not report webContents id:', error),
  );
}

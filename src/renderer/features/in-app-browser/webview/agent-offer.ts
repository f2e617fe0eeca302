import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { readScopeWorkspace } from '../../../state/preview-tabs/scope.ts';
import { previewStore } from '../../../state/preview-tabs/store.ts';

/** Lets agents of the chats that the panel belongs to steer this page and no other; without an id, none. */
export function offerToAgents(webContentsId?: number): void {
  const workspace = readScopeWorkspace(previewStore.get().scopeKey);
  ipcBridge.application.reportBrowserWebContentsId.invoke({ webContentsId, workspace }).then(
    ({ success, msg }) => !success && msg && console.warn('[browser] agent control unavailable:', msg),
    (error: unknown) => console.warn('[browser] could not report webContents id:', error),
  );
}

import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { LogEntry } from '../../../common/records/application.ts';

export const RUNTIME_VIEW_LOG_TAG = 'conversationRuntimeView';

export function writeHostLog(entry: LogEntry): void {
  // A page in a browser may have no host, and a lost log line must not disturb a chat.
  ipcBridge.application.writeRendererLog.invoke(entry).catch(() => {});
}

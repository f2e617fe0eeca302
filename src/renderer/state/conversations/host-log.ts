import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { LogEntry } from '../../../common/records/application.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';

export const RUNTIME_VIEW_LOG_TAG = 'conversationRuntimeView';

export function writeHostLog(entry: LogEntry): void {
  if (!isDesktopApp()) return;
  // A lost log line must not disturb a chat.
  ipcBridge.application.writeRendererLog.invoke(entry).catch(() => {});
}

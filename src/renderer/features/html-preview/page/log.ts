import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { getLastSegment } from '../../../state/files/file-names.ts';

export function logHtmlPreviewEvent(level: 'info' | 'warn' | 'error', message: string, data: object): void {
  ipcBridge.application.writeRendererLog
    .invoke({ level, tag: 'HTMLRenderer', message, data })
    .catch((error: unknown) => console.warn('[HTMLRenderer] Failed to write renderer log:', error));
}

/** The log holds neither a document's text nor its folder. */
export function describeSource(address: string): string {
  if (address.startsWith('data:')) return `data:text/html (${address.length} chars)`;
  return address.startsWith('file:') ? `file://${getLastSegment(address)}` : address;
}

import { TRAY_EVENTS, type TrayEventDetails } from '../../../common/host-interface.ts';
import type { UpdateCheckResult } from '../../../common/records/update.ts';

/** The events that travel on the page's `window`, with their `detail`. */
export interface PageEventDetails extends TrayEventDetails {
  'kestui-update-badge-state-changed': { status: string; version: string };
  'kestui-update-available': UpdateCheckResult | null;
  'kestui-update-ready-state-changed': { ready: boolean; version: string; filePath?: string; preparing?: boolean };
  'kestui-open-update-modal': { source?: string };
  'kestui-chat-message-jump': { conversation_id: string; messageId: string; msgId?: string };
  'kestui-chat-search-panel-open': { conversation_id: string };
  'preview-panel-resize': { ratio: number };
  'kestui-workspace-toggle': undefined;
  'kestui-workspace-state': { collapsed: boolean };
  'kestui-workspace-has-files': { hasFiles: boolean; conversation_id?: string; isInitial: boolean };
  'kestui:workspace-expansion-changed': { expandedWorkspaces?: string[] } | null;
}

/** The tray events that have no listener yet, each with the last one that came. */
const awaitingListener = new Map<string, Event | undefined>();

/** The tray can open the window and send its command before the layout listens. The first listener gets it then. */
export function holdEarlyTrayEvents(): void {
  for (const name of TRAY_EVENTS) {
    awaitingListener.set(name, undefined);
    window.addEventListener(name, (event) => awaitingListener.has(name) && awaitingListener.set(name, event));
  }
}

/** Answers whether a listener took the event, which it says by preventing the default. */
export function dispatchPageEvent<Name extends keyof PageEventDetails>(
  name: Name,
  detail: PageEventDetails[Name],
): boolean {
  return !window.dispatchEvent(new CustomEvent(name, { detail, cancelable: true }));
}

export function onPageEvent<Name extends keyof PageEventDetails>(
  name: Name,
  listener: (detail: PageEventDetails[Name], event: Event) => void,
): () => void {
  function receive(event: Event): void {
    if (event instanceof CustomEvent) listener(event.detail, event);
  }
  window.addEventListener(name, receive);
  const held = awaitingListener.get(name);
  awaitingListener.delete(name);
  if (held) queueMicrotask(() => receive(held));
  return () => window.removeEventListener(name, receive);
}

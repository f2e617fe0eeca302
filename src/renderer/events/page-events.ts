import type { TrayEventDetails } from '../../common/host-interface.ts';

/** The events that travel on the page's `window`, with their `detail`. */
export interface PageEventDetails extends TrayEventDetails {
  'preview-panel-resize': { ratio: number };
  'kestui-workspace-toggle': undefined;
  'kestui:workspace-expansion-changed': { expandedWorkspaces?: string[] } | null;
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
  return () => window.removeEventListener(name, receive);
}

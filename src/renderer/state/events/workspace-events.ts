import { dispatchPageEvent } from '../../base/platform/page-events.ts';

/** Answers whether a workspace panel is there and took the request. */
export function requestWorkspaceToggle(): boolean {
  return dispatchPageEvent('kestui-workspace-toggle', undefined);
}

/** @public For a page that shows a workspace panel; none does so far. */
export function broadcastWorkspaceCollapsed(collapsed: boolean): void {
  dispatchPageEvent('kestui-workspace-state', { collapsed });
}

export function broadcastWorkspaceHasFiles(
  hasFiles: boolean,
  conversation_id: string | undefined,
  isInitial: boolean,
): void {
  dispatchPageEvent('kestui-workspace-has-files', { hasFiles, conversation_id, isInitial });
}

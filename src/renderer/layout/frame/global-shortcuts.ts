import { useLocation, useNavigate } from 'react-router';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { dispatchPageEvent } from '../../events/page-events.ts';
import { readExpandedWorkspaces } from '../../history/expanded-workspaces.ts';
import { getVisibleConversationIds, groupConversationHistory } from '../../history/grouping.ts';
import { conversationPath, getRouteConversationId, HOME_PATH } from '../../routes/navigation.ts';
import { isDesktopApp } from '../../utils/platform.ts';
import type { Layout } from '../layout-context.ts';
import { cycleConversation, isCtrlTabShortcut, isNewChatShortcut, matchesShortcut } from '../shortcuts.ts';
import { useKeyDown } from '../use-key-down.ts';

const WHOLE_HISTORY = 10_000;

/** A browser keeps these keys for itself, so only the desktop application has them. */
export function useGlobalShortcuts({ siderCollapsed, setSiderCollapsed }: Layout): void {
  const navigate = useNavigate();
  const currentId = getRouteConversationId(useLocation().pathname);

  async function openNeighbour(step: 1 | -1): Promise<void> {
    const nextId = currentId && cycleConversation(await listVisibleIds(siderCollapsed), currentId, step);
    if (nextId) await navigate(conversationPath(nextId));
  }

  useKeyDown(isDesktopApp(), (event) => {
    if (event.defaultPrevented || event.isComposing) return;
    if (isCtrlTabShortcut(event)) {
      event.preventDefault();
      openNeighbour(event.shiftKey ? -1 : 1).catch((error) => console.error('Navigation failed:', error));
    } else if (isNewChatShortcut(event)) {
      event.preventDefault();
      void navigate(HOME_PATH);
    } else if (matchesShortcut(event, { key: 'b', targetGuard: 'embedded-editor' })) {
      event.preventDefault();
      setSiderCollapsed(!siderCollapsed);
    } else if (matchesShortcut(event, { key: 'l', targetGuard: 'embedded-editor' })) {
      if (dispatchPageEvent('kestui-workspace-toggle', undefined)) event.preventDefault();
    }
  });
}

async function listVisibleIds(siderCollapsed: boolean): Promise<string[]> {
  const { items } = await ipcBridge.database.getUserConversations.invoke({ limit: WHOLE_HISTORY });
  const history = groupConversationHistory(items, (title) => title);
  return getVisibleConversationIds({ ...history, expandedWorkspaces: readExpandedWorkspaces(), siderCollapsed });
}

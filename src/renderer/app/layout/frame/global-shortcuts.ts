import { useNavigate } from 'react-router';
import { isDialogOpen } from '../../../base/keyboard/dialogs.ts';
import { blurActiveElement } from '../../../base/keyboard/focus.ts';
import {
  cycleConversation,
  isCtrlTabShortcut,
  isNewChatShortcut,
  matchesShortcut,
} from '../../../base/keyboard/shortcuts.ts';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import {
  conversationPath,
  getOpenPath,
  getRouteConversationId,
  HOME_PATH,
} from '../../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import type { Layout } from '../../../base/viewport/layout-context.ts';
import { readExpandedWorkspaces } from '../../../features/history/expanded-workspaces.ts';
import { getVisibleConversationIds, groupConversationHistory } from '../../../features/history/grouping.ts';
import { conversationList } from '../../../state/conversations/conversation-list.ts';
import { requestWorkspaceToggle } from '../../../state/events/workspace-events.ts';

/** A browser keeps these keys for itself, so only the desktop application has them. */
export function useGlobalShortcuts({ siderCollapsed, setSiderCollapsed }: Layout): void {
  const navigate = useNavigate();

  function open(path: string): void {
    // What is typed from now on is meant for the page that opens. The home page, too, begins anew.
    blurActiveElement();
    void navigate(path);
  }

  function openNeighbour(step: 1 | -1): void {
    const currentId = getRouteConversationId(getOpenPath());
    const nextId = currentId && cycleConversation(listVisibleIds(siderCollapsed), currentId, step);
    if (nextId && nextId !== currentId) open(conversationPath(nextId));
  }

  useKeyDown(isDesktopApp(), (event) => {
    if (event.defaultPrevented) return;
    if (isCtrlTabShortcut(event)) {
      event.preventDefault();
      if (!isDialogOpen()) openNeighbour(event.shiftKey ? -1 : 1);
    } else if (isNewChatShortcut(event)) {
      event.preventDefault();
      if (!isDialogOpen()) open(HOME_PATH);
    } else if (isDialogOpen()) {
      return;
    } else if (matchesShortcut(event, { key: 'b', targetGuard: 'embedded-editor' })) {
      event.preventDefault();
      setSiderCollapsed(!siderCollapsed);
    } else if (matchesShortcut(event, { key: 'l', targetGuard: 'embedded-editor' })) {
      if (requestWorkspaceToggle()) event.preventDefault();
    }
  });
}

function listVisibleIds(siderCollapsed: boolean): string[] {
  const history = groupConversationHistory(conversationList.get().conversations, (title) => title);
  return getVisibleConversationIds({ ...history, expandedWorkspaces: readExpandedWorkspaces(), siderCollapsed });
}

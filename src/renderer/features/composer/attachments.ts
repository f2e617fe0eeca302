import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { ConversationExtra } from '../../../common/records/conversation.ts';
import type { McpServerStatus } from '../../../common/records/mcp.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { getListedConversation } from '../../state/conversations/conversation-list.ts';
import { mergeSelectedFiles, toSelectedFileItems } from '../../state/files/selected-file.ts';
import { updateSendBoxDraft } from './drafts.ts';

/** The system's file dialog, for a button and for the slash command "open". */
export function createFileSelector(onFilesSelected: (paths: string[]) => void, getFolder?: () => string | undefined) {
  async function openFileSelector(): Promise<void> {
    try {
      const paths = await ipcBridge.dialog.showOpen.invoke({
        properties: ['openFile', 'multiSelections'],
        defaultPath: getFolder?.(),
      });
      if (paths?.length) onFilesSelected(paths);
    } catch (error) {
      console.error('[useOpenFileSelector] Failed to open file selector:', error);
    }
  }

  function onSlashBuiltinCommand(name: string): void {
    if (name === 'open') void openFileSelector();
  }

  return { openFileSelector, onSlashBuiltinCommand };
}

/** The ways in which files get into a conversation's draft. */
export function createSendBoxAttachments(conversationId: string) {
  const attach = (paths: string[]) =>
    updateSendBoxDraft(conversationId, ({ atPath }) => ({
      atPath: mergeSelectedFiles(atPath, toSelectedFileItems(paths)),
    }));
  // From afar one looks for what the agent has made. At the machine itself, for files of one's own.
  const getFolder = () => (isDesktopApp() ? undefined : getListedConversation(conversationId)?.extra.workspace);
  return {
    ...createFileSelector(attach, getFolder),
    handleFilesAdded: (uploaded: readonly { path: string }[]) =>
      updateSendBoxDraft(conversationId, ({ uploadFile }) => ({
        uploadFile: [...new Set([...uploadFile, ...uploaded.map(({ path }) => path)])],
      })),
  };
}

/** Servers of which the conversation knows only the names count as loaded. */
export function getLoadedMcpStatuses({ mcp_statuses, mcp_servers = [] }: ConversationExtra): McpServerStatus[] {
  return mcp_statuses?.length ? mcp_statuses : mcp_servers.map((name) => ({ id: name, name, status: 'loaded' }));
}

import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { isBackendHttpError } from '../../../../common/backend-client/error.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { getConversationOrNull } from '../../../state/conversations/conversation-cache.ts';
import { fetchAllConversationMessages } from '../../../state/messages/message-pages.ts';
import { buildConversationExportText, buildExportPath, proposeExportFileName } from './export-text.ts';

export interface PreparedExport {
  text: string;
  filename: string;
  /** Empty when there is no place to save to. */
  directory: string;
}

/** Nothing when the conversation is gone. */
export async function prepareExport(conversationId: string): Promise<PreparedExport | undefined> {
  const conversation = await getConversationOrNull(conversationId);
  if (!conversation) return undefined;
  const { workspace = '', is_temporary_workspace: isTemporary } = conversation.extra;
  // A temporary folder goes with its chat, and many export one before they delete it.
  const directory = (!isTemporary && workspace.trim()) || (await findDesktopFolder()) || workspace.trim();
  const messages = await fetchAllConversationMessages(conversationId);
  const now = new Date();
  return {
    text: buildConversationExportText(conversation, messages, now),
    filename: proposeExportFileName(conversation, messages, now),
    directory,
  };
}

/** Answers the path, which differs from the one asked for when a file of that name was there. */
export async function saveExport({ text, filename, directory }: PreparedExport): Promise<string> {
  for (let copy = 1; ; copy++) {
    const file = { path: buildExportPath(directory, filename, copy), workspace: directory };
    if (await exists(file)) continue;
    if (!(await ipcBridge.fs.writeFile.invoke({ ...file, data: text }))) throw new Error('The file was not written');
    return file.path;
  }
}

async function exists(file: { path: string; workspace: string }): Promise<boolean> {
  try {
    await ipcBridge.fs.getFileMetadata.invoke(file);
    return true;
  } catch (error) {
    if (isBackendHttpError(error) && error.status === 404) return false;
    throw error;
  }
}

async function findDesktopFolder(): Promise<string> {
  // Without a folder the text can still be copied.
  return isDesktopApp() ? ipcBridge.application.getPath.invoke({ name: 'desktop' }).catch(() => '') : '';
}

import { useCallback } from 'react';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { useConversationContext } from '../../../state/conversations/conversation-context.ts';
import { resolveWorkspaceFilePath } from '../../../state/files/workspace-path.ts';
import { mayBeProgram } from './program-files.ts';

/**
 * Opens a file that the agent named, absolutely or within the workspace, with the system's application. A link's label
 * can hide what it leads to, so a program is only shown in its folder.
 */
export function useOpenFile(): (path: string) => void {
  const workspace = useConversationContext()?.workspace;
  return useCallback(
    (path) => {
      const call = mayBeProgram(path) ? ipcBridge.shell.showItemInFolder : ipcBridge.shell.openFile;
      call.invoke(resolveWorkspaceFilePath(path, workspace)).catch((error: unknown) => {
        console.error('Failed to open a file:', error);
        toast.error(i18n.t('preview.openInSystemFailed'));
      });
    },
    [workspace],
  );
}

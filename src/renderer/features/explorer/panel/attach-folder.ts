/*
 * Attaches a folder in one chain: the dialog gives a path, the backend attaches it and answers
 * with its pe_id, the project is reloaded, and the new folder is selected in the tree. A failure
 * at any step ends in a toast, so callers need not catch.
 */
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { makeExplorerKey } from '../../../../common/explorer-keys.ts';
import { hasErrorCode } from '../../../../common/values.ts';
import { toast } from '../../../base/kit/feedback.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { explorerStore } from '../tree/store.ts';
import { toFileUri } from './file-uri.ts';

const PROJECT_EXPLORER_DUPLICATE = 'project_explorer_duplicate';
const PROJECT_EXPLORER_OVERLAP = 'project_explorer_overlap';

/** Lets the user choose a folder and adds it to the project. */
export async function attachChosenFolder(projectId: string, reloadProject: () => Promise<unknown>): Promise<void> {
  try {
    // A missing answer is treated as an empty list, and only the first path is used.
    const [path] = (await ipcBridge.dialog.showOpen.invoke({ properties: ['openDirectory', 'createDirectory'] })) ?? [];
    // Nothing was chosen, which is not an error, so no toast appears.
    if (!path) return;
    const { pe_id } = await ipcBridge.project.attachFolder.invoke({ project_id: projectId, uri: toFileUri(path) });
    await reloadProject();
    explorerStore.selectExplorerKey(makeExplorerKey(pe_id, ''));
  } catch (error) {
    // The two known refusals get milder toasts; any other error, including a failed reload, shows
    // the general one.
    if (hasErrorCode(error, PROJECT_EXPLORER_DUPLICATE)) toast.info(i18n.t('conversation.explorer.attachDuplicate'));
    else if (hasErrorCode(error, PROJECT_EXPLORER_OVERLAP))
      toast.warning(i18n.t('conversation.explorer.attachOverlap'));
    else toast.error(i18n.t('conversation.explorer.attachFailed'));
  }
}

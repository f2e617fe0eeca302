/*
 * Keeps a short list of recently used folders in local storage and offers the two ways to choose
 * one. `browse` asks the system dialog and hands its result to `choose`, so both store the path
 * before they report it.
 */
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { readStoredTexts, writeStored } from '../../base/platform/local-storage.ts';
import { getLastSegment } from '../../state/files/file-names.ts';

const RECENT_WORKSPACES_KEY = 'kestui:recent-workspaces';
const RECENT_WORKSPACES_LIMIT = 5;

/** The newest first. */
export function getRecentWorkspaces(key = RECENT_WORKSPACES_KEY): string[] {
  return readStoredTexts(key);
}

export function addRecentWorkspace(path: string, key = RECENT_WORKSPACES_KEY): void {
  // A `Set` keeps the first of equal entries, so the path moves to the front and its older copy
  // goes. Only then is the list cut to five.
  writeStored(key, JSON.stringify([...new Set([path, ...getRecentWorkspaces(key)])].slice(0, RECENT_WORKSPACES_LIMIT)));
}

export function getWorkspaceName(path: string): string {
  return getLastSegment(path) || path;
}

/** The two ways to choose a folder. Both remember it. */
export function createWorkspaceChooser(onChosen: (path: string) => void, key?: string) {
  function choose(path: string): void {
    addRecentWorkspace(path, key);
    onChosen(path);
  }

  async function browse(): Promise<void> {
    try {
      // Without a path in the answer nothing is chosen or stored.
      const paths = await ipcBridge.dialog.showOpen.invoke({ properties: ['openDirectory', 'createDirectory'] });
      if (paths?.[0]) choose(paths[0]);
    } catch (error) {
      console.error('Failed to open folder dialog:', error);
      toast.error(i18n.t('common.error'));
    }
  }

  return { choose, browse };
}

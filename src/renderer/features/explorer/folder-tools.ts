/*
 * Tells which tools can open a folder on this machine, and which icon each has.
 */
import { CodeXml, Folder, Globe, type LucideIcon, SquareTerminal } from 'lucide-react';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';

export type FolderTool = 'vscode' | 'terminal' | 'explorer';

export const TOOL_ICONS: Record<FolderTool | 'browser', LucideIcon> = {
  vscode: CodeXml,
  terminal: SquareTerminal,
  explorer: Folder,
  browser: Globe,
};

/** What the desktop can open a folder with. A browser's machine does not have the folder. */
export function useFolderTools(isWanted = true): FolderTool[] {
  // A false key keeps SWR from asking at all, in a browser or when the tools are not wanted.
  const { data: hasVsCode } = useSWR(isDesktopApp() && isWanted && 'shell.vscode', checkVsCode);
  if (!isDesktopApp() || !isWanted) return [];
  // Until the answer is there, `hasVsCode` is undefined and VS Code is missing from the list.
  return hasVsCode ? ['vscode', 'terminal', 'explorer'] : ['terminal', 'explorer'];
}

function checkVsCode(): Promise<boolean> {
  // A failed check counts as not installed, so SWR gets a value and no error.
  return ipcBridge.shell.checkToolInstalled.invoke({ tool: 'vscode' }).catch((error: unknown) => {
    console.error('[WorkspaceOpenButton] Failed to check VS Code:', error);
    return false;
  });
}

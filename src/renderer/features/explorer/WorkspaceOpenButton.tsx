/*
 * Draws a split button for a workspace folder: the main part opens it with the current tool, the
 * arrow lists all that are on offer. The tools come from `useFolderTools`, with the browser added
 * when there is a preview. `open` serves both parts and, after a success, makes its tool the
 * current one, in state and in local storage.
 */
import { ChevronDown } from 'lucide-react';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { MenuDivider, MenuItem } from '../../base/menus/menu.tsx';
import { Popup } from '../../base/menus/Popup.tsx';
import { readStored, writeStored } from '../../base/platform/local-storage.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { openBrowserTab } from '../../state/preview-tabs/operations.ts';
import { useHasPreview } from '../../state/preview-tabs/store.ts';
import { type FolderTool, TOOL_ICONS, useFolderTools } from './folder-tools.ts';
import styles from './WorkspaceOpenButton.module.css';

const PREFERENCE_KEY = 'workspace-open-preference';
type Tool = FolderTool | 'browser';

/** Opens the workspace with the tool that was used last, or with one from its list. */
export function WorkspaceOpenButton({ workspacePath, isTemporary }: { workspacePath: string; isTemporary: boolean }) {
  const { t } = useTranslation();
  const [remembered, setRemembered] = useState(() => readStored(PREFERENCE_KEY));
  // For a temporary workspace no folder tools are offered, which leaves at most the browser.
  const folderTools = useFolderTools(!isTemporary);
  const offered: Tool[] = useHasPreview() ? [...folderTools, 'browser'] : folderTools;
  // With `vscode` remembered but only `terminal` and `explorer` on offer, `terminal` is used; the
  // stored choice is kept and counts again once the tool is back.
  const current = offered.find((tool) => tool === remembered) ?? offered[0];
  // Stands after the hooks, so their order is the same on every render.
  if (!isDesktopApp() || !current) return null;

  async function open(tool: Tool): Promise<void> {
    try {
      // The browser tab gets no folder path; only the folder tools go through the shell.
      if (tool === 'browser') openBrowserTab();
      else await ipcBridge.shell.openFolderWith.invoke({ folder_path: workspacePath, tool });
      // Skipped when the call above fails, so the earlier choice stays.
      writeStored(PREFERENCE_KEY, tool);
      setRemembered(tool);
    } catch (error) {
      console.error(`[WorkspaceOpenButton] Failed to open folder with ${tool}:`, error);
    }
  }

  const nameOf = (tool: Tool) => t(`conversation.workspace.openWith.${tool}`);
  const openLabel = t('conversation.workspace.openWorkspace');
  return (
    <div className={styles.split} data-testid="workspace-open">
      <IconButton
        icon={TOOL_ICONS[current]}
        label={current === 'browser' ? nameOf(current) : openLabel}
        onClick={() => open(current)}
      />
      <Popup
        label={openLabel}
        side="bottom"
        align="end"
        renderTrigger={(trigger) => (
          <button type="button" className={styles.arrow} aria-label={t('common.more')} {...trigger}>
            <ChevronDown size={14} aria-hidden />
          </button>
        )}
      >
        {(closing) =>
          offered.map((tool, index) => (
            <Fragment key={tool}>
              {tool === 'browser' && index > 0 && <MenuDivider />}
              <MenuItem icon={TOOL_ICONS[tool]} isChecked={tool === current} onClick={closing(() => open(tool))}>
                {nameOf(tool)}
              </MenuItem>
            </Fragment>
          ))
        }
      </Popup>
    </div>
  );
}

/*
 * Decides which actions a node's menu offers, in groups, from the kind of node, the platform and
 * the operations at hand. Actions that do not apply are left out, except that removing a root can
 * be shown disabled.
 */
import type { ExplorerTreeNode } from './model.ts';
import type { ExplorerItem, ExplorerNodeOperations } from './operations.ts';

export interface MenuAction {
  /**
   * The menu also uses this as the item's key, so it must be unique within one menu.
   */
  labelKey: string;
  run(item: ExplorerItem): void;
  isDisabled?: boolean;
  isDanger?: boolean;
}

const KEYS = 'conversation.explorer.contextMenu';

/** What a node's menu offers, in its groups. */
export function groupExplorerMenuActions(
  { role, isLeaf }: ExplorerTreeNode,
  operations: ExplorerNodeOperations,
  { isDesktop, isWorkspace }: { isDesktop: boolean; isWorkspace: boolean },
): MenuAction[][] {
  // Only roots have a role: they can be removed from the project but not renamed or deleted.
  // Removal is enabled only for an attached root that is not the workspace.
  const groups: (MenuAction | false | undefined)[][] = [
    [operations.onAddToChat && { labelKey: `${KEYS}.addToChat`, run: operations.onAddToChat }],
    [
      isDesktop && { labelKey: 'conversation.workspace.contextMenu.openLocation', run: operations.onRevealInFolder },
      { labelKey: `${KEYS}.copyRelativePath`, run: operations.onCopyRelativePath },
      isDesktop && { labelKey: `${KEYS}.copyAbsolutePath`, run: operations.onCopyAbsolutePath },
    ],
    [
      !isLeaf && { labelKey: `${KEYS}.newFile`, run: operations.onNewFile },
      !isLeaf && { labelKey: `${KEYS}.newDir`, run: operations.onNewDir },
      !role && { labelKey: `${KEYS}.rename`, run: operations.onRename },
      !role && { labelKey: 'common.delete', run: operations.onDelete, isDanger: true },
      role && {
        labelKey: 'conversation.explorer.removeFolder',
        run: operations.onRemoveRoot,
        isDisabled: role !== 'attached' || isWorkspace,
      },
    ],
  ];
  // Drops the conditions that came out false, then the groups left empty. A file in the browser
  // without a chat keeps two groups: copy path, then rename and delete.
  return groups.map((group) => group.flatMap((action) => action || [])).filter((group) => group.length > 0);
}

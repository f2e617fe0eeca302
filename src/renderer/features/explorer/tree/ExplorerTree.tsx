/*
 * Draws the explorer store's tree and turns clicks, menus and drags into store calls or
 * operations. The store's snapshot is flattened to rows for TreeList; folding and selecting go
 * back to the store, which publishes a new snapshot, while work on files goes to the operations
 * passed in. A menu, opened by TreeList or by the "more" button, is kept in local state with the
 * item it belongs to.
 */
import { clsx } from 'clsx';
import { Ellipsis, TriangleAlert } from 'lucide-react';
import { useLayoutEffect, useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from 'react-i18next';
import { parseExplorerKey, toExplorerKey } from '../../../../common/explorer-keys.ts';
import { Dropdown } from '../../../base/kit/Dropdown.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { useStore } from '../../../base/react/store.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { TreeChevron, TreeList } from '../../../base/widgets/TreeList.tsx';
import type { ExplorerRoot } from '../../../state/projects/project-record.ts';
import { FileTypeIcon } from '../icons/FileTypeIcon.tsx';
import styles from './ExplorerTree.module.css';
import { groupExplorerMenuActions, type MenuAction } from './menu-actions.ts';
import { type ExplorerRow, flattenTree } from './model.ts';
import type { ExplorerItem, ExplorerNodeOperations } from './operations.ts';
import { explorerStore } from './store.ts';
import { useTreeDrag } from './use-tree-drag.ts';

interface ExplorerTreeProps {
  projectId: string;
  roots: readonly ExplorerRoot[];
  workspacePeId: string | undefined;
  operations: ExplorerNodeOperations;
}

/**
 * Item and actions are fixed when the menu opens; later renders do not refresh them. The
 * coordinates are used as they are to place the anchor.
 */
interface OpenMenu {
  item: ExplorerItem;
  groups: MenuAction[][];
  x: number;
  y: number;
}

/** The folders of a project as one tree. */
export function ExplorerTree({ projectId, roots, workspacePeId, operations }: ExplorerTreeProps) {
  const { t } = useTranslation();
  const area = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints. It has no cleanup, so the store keeps its
  // project when this view unmounts.
  useLayoutEffect(() => explorerStore.setExplorerProject(projectId, roots), [projectId, roots]);
  const { treeData, expanded, selected } = useStore(explorerStore.snapshot);
  // The store keeps its snapshot object when nothing has changed, so this memo spares the work on
  // unrelated renders such as opening a menu.
  const rows = useMemo(() => flattenTree(treeData, new Set(expanded)), [treeData, expanded]);
  const drag = useTreeDrag(operations, workspacePeId);
  const [menu, setMenu] = useState<OpenMenu>();
  // One row at a time is marked: that of the open menu, or else the current drop target.
  const markedKey = menu ? toExplorerKey(menu.item) : drag.targetKey;

  // setExpandedKeys replaces the whole set, so it needs the full list and not just the changed
  // key.
  const toggle = ({ key }: ExplorerRow) => explorerStore.setExpandedKeys(toggled(expanded, key));

  // The row is selected either way; then a file opens and a directory folds or unfolds. The
  // promise may be dropped because opening a file reports its own errors.
  function activate(row: ExplorerRow): void {
    explorerStore.selectExplorerKey(row.key);
    if (row.isLeaf) void operations.onOpenFile(toItem(row));
    else toggle(row);
  }

  function openMenu(row: ExplorerRow, { x, y }: { x: number; y: number }): void {
    const item = toItem(row);
    // isWorkspace is true for everything inside the workspace folder, not just its root, but the
    // menu rules use it for roots only.
    const facts = { isDesktop: isDesktopApp(), isWorkspace: item.pe_id === workspacePeId };
    setMenu({ item, groups: groupExplorerMenuActions(row, operations, facts), x, y });
  }

  // Gives the focus back to the tree so that the keyboard keeps working there. The list is found
  // by its role attribute, which must stay "tree" for this to work.
  function closeMenu(): void {
    setMenu(undefined);
    area.current?.querySelector<HTMLElement>('[role="tree"]')?.focus();
  }

  // Used only outside the desktop app.
  const renderMoreButton = (row: ExplorerRow) => (
    <IconButton
      icon={Ellipsis}
      size="small"
      label={t('common.more')}
      aria-haspopup="menu"
      onClick={({ currentTarget }) => {
        // The menu hangs from the button's lower left corner: a button with x 300 and bottom 120
        // opens it at 300, 120.
        const { x, bottom } = currentTarget.getBoundingClientRect();
        openMenu(row, { x, y: bottom });
      }}
    />
  );

  return (
    <div ref={area} className={styles.area} {...drag.areaProps}>
      <TreeList
        label={t('conversation.explorer.tabs.files')}
        rows={rows}
        selectedKey={selected}
        onActivate={activate}
        onToggle={toggle}
        onMenu={openMenu}
        renderRow={(row) => <NodeTitle row={row} />}
        renderActions={isDesktopApp() ? undefined : renderMoreButton}
        getRowProps={(row) => ({
          ...drag.getRowProps(row),
          className: clsx(row.key === markedKey && styles.target),
        })}
      />
      {menu && <NodeMenu key={`${menu.x}:${menu.y}`} {...menu} onClose={closeMenu} />}
    </div>
  );
}

function NodeTitle({ row: { title, isLeaf, isExpanded, role, excluded, runtimeStatus } }: { row: ExplorerRow }) {
  // Only roots carry a status, so other rows have undefined here and show no warning.
  const trouble = runtimeStatus === 'available' ? undefined : runtimeStatus;
  return (
    <>
      <TreeChevron isExpanded={isExpanded} />
      <FileTypeIcon name={title} isFile={isLeaf} expanded={isExpanded} />
      <EllipsisText dir="ltr" className={clsx(role && styles.root, (trouble || excluded) && styles.muted)}>
        {title}
      </EllipsisText>
      {trouble && (
        <span className={styles.trouble}>
          <TriangleAlert size={14} aria-hidden />
          {trouble}
        </span>
      )}
    </>
  );
}

/**
 * The parent keys this by its coordinates, so opening a menu at another point mounts a new one
 * instead of moving the old.
 */
function NodeMenu({ item, groups, x, y, onClose }: OpenMenu & { onClose(): void }) {
  const { t } = useTranslation();
  // Dividers go between groups only, so groups of 1, 3 and 2 actions make 6 items and 2 dividers.
  // This counts on empty groups having been dropped before.
  const items = groups.flatMap((group, index) => [
    ...(index > 0 ? [{ type: 'divider' as const }] : []),
    ...group.map(({ labelKey, run, isDisabled, isDanger }) => ({
      key: labelKey,
      label: t(labelKey),
      disabled: isDisabled,
      danger: isDanger,
      onClick: () => run(item),
    })),
  ]);
  // The dropdown hangs on an empty span placed at the stored point. It is rendered into the body,
  // outside the tree's own layout. As open is fixed, every request to change it is taken as
  // closing.
  return createPortal(
    <Dropdown open trigger={['click']} menu={{ items }} onOpenChange={onClose}>
      <span className={styles.anchor} style={{ left: x, top: y }} />
    </Dropdown>,
    document.body,
  );
}

/**
 * The key alone holds the item's place, so the ref is parsed back out of it.
 */
function toItem({ key, title, isLeaf }: ExplorerRow): ExplorerItem {
  return { ...parseExplorerKey(key), name: title, isFile: isLeaf };
}

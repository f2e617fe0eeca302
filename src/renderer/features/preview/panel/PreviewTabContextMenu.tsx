/*
 * Draws the menu for one preview tab at a point in the window, with entries that close groups of
 * tabs or act on the tab's path. The tab is looked up by id in the current list on each render,
 * and an entry is built from an action or from `undefined`, which disables it. A chosen entry runs
 * its action first and then calls `onClose`. The component holds no open state, so the parent has
 * to stop rendering it.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useId } from 'react';
import { useTranslation } from 'react-i18next';
import { FloatingSurface } from '../../../base/menus/FloatingSurface.tsx';
import { MenuDivider, MenuItem } from '../../../base/menus/menu.tsx';
import { moveFocus } from '../../../base/menus/popup-focus.ts';
import { isDesktopApp, isMacPlatform } from '../../../base/platform/platform.ts';
import type { PreviewTab } from '../../../state/preview-tabs/tab.ts';
import { copyAndTell } from '../../markdown/export-text.ts';
import { copyPath, revealInFolder } from './file-actions.ts';
import styles from './panel.module.css';
import { canCopyPath, canRevealInFolder, getPreviewTabPathInfo } from './tab-path.ts';

/** The tab, and where in the window it was asked. */
export interface MenuTarget {
  tabId: string;
  x: number;
  y: number;
}

interface PreviewTabContextMenuProps {
  target: MenuTarget;
  tabs: readonly PreviewTab[];
  onCloseTabs(tabs: readonly PreviewTab[]): void;
  onClose(): void;
}

export function PreviewTabContextMenu({ target, tabs, onCloseTabs, onClose }: PreviewTabContextMenuProps) {
  const { t } = useTranslation();
  const id = useId();
  // Lets the listener below call the newest `onClose` without depending on it. As a dependency, a
  // new function from the parent would rerun the effect and move the focus again.
  const close = useEffectEvent(onClose);
  useEffect(() => {
    // The focused element is read before `menu.focus()`, or the menu would be remembered as its
    // own opener.
    const [menu, opener] = [document.getElementById(id), document.activeElement];
    const closeFromOutside = (event: Event) => menu && !event.composedPath().includes(menu) && close();
    menu?.focus();
    // The capture phase sees a press even if the element under the pointer stops it from bubbling.
    document.addEventListener('mousedown', closeFromOutside, true);
    return () => {
      document.removeEventListener('mousedown', closeFromOutside, true);
      // Focus goes back only when it has fallen to the body, as happens when the focused menu
      // leaves the document. An element that has taken it since then keeps it.
      if (opener instanceof HTMLElement && document.activeElement === document.body) opener.focus();
    };
  }, [id]);

  function handleKey(event: KeyboardEvent<HTMLElement>): void {
    event.stopPropagation();
    if (event.key === 'Escape') onClose();
    else if (moveFocus(event.currentTarget, event)) event.preventDefault();
  }

  const index = tabs.findIndex((tab) => tab.id === target.tabId);
  const tab = tabs[index];
  // The tab can be closed while its menu is open. The index is then -1, `tabs[-1]` is undefined
  // and nothing is drawn.
  if (!tab) return null;
  const { absolute, relative } = getPreviewTabPathInfo(tab);

  const item = (label: string, action: (() => void) | undefined, trailing?: ReactNode) => (
    <MenuItem
      disabled={!action}
      trailing={trailing}
      onClick={() => {
        action?.();
        onClose();
      }}
    >
      {label}
    </MenuItem>
  );
  // An empty group gives no action. For the first of three tabs, the left group is `slice(0, 0)`,
  // so that entry is disabled, while the right group holds two.
  const closing = (group: readonly PreviewTab[]) => (group.length > 0 ? () => onCloseTabs(group) : undefined);
  const locating = (isOffered: typeof canCopyPath, act: typeof copyPath) =>
    absolute && isOffered(absolute, isDesktopApp()) ? () => act(absolute) : undefined;

  return (
    <FloatingSurface
      id={id}
      x={target.x}
      y={target.y}
      role="menu"
      aria-label={tab.title}
      tabIndex={-1}
      onKeyDown={handleKey}
    >
      {item(
        t('preview.close'),
        closing([tab]),
        <kbd className={styles.shortcut}>{isMacPlatform() ? '⌘W' : 'Ctrl+W'}</kbd>,
      )}
      <MenuDivider />
      {item(t('preview.closeLeft'), closing(tabs.slice(0, index)))}
      {item(t('preview.closeRight'), closing(tabs.slice(index + 1)))}
      {item(t('preview.closeOthers'), closing(tabs.toSpliced(index, 1)))}
      {item(t('preview.closeUnmodified'), closing(tabs.filter((each) => !each.isDirty)))}
      <MenuDivider />
      {item(t('preview.closeAll'), closing(tabs))}
      <MenuDivider />
      {item(t('preview.copyPath'), locating(canCopyPath, copyPath))}
      {item(t('preview.copyRelativePath'), relative ? () => copyAndTell(relative) : undefined)}
      {item(t('preview.openLocation'), locating(canRevealInFolder, revealInFolder))}
    </FloatingSurface>
  );
}

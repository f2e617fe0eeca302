import type { MenuItem } from '../types.ts';

export interface MenuNode {
  id: number;
  isSeparator: boolean;
  isEnabled: boolean;
  label: string;
  children: MenuNode[];
}

/** A menu as plain data with numbered items, which is how every system takes it. */
export function createMenu() {
  const root: MenuNode = { id: 0, isSeparator: false, isEnabled: true, label: '', children: [] };
  const entries = new Map<number, { node: MenuNode; onClick?: (() => void) | undefined }>();
  // A click may come when its menu has just been replaced. An action that is still offered has kept its number, and
  // none gets the number of another one, so the click hits what was aimed at, or nothing.
  const idsByAction = new WeakMap<() => void, number>();
  let lastId = 0;

  function numberItem(onClick: (() => void) | undefined): number {
    const former = onClick && idsByAction.get(onClick);
    const id = former && !entries.has(former) ? former : ++lastId;
    if (onClick) idsByAction.set(onClick, id);
    return id;
  }

  function add(item: MenuItem): MenuNode {
    const isSeparator = item.type === 'separator';
    const { label = '', isDisabled = false, onClick = undefined, submenu = [] } = isSeparator ? {} : item;
    const id = numberItem(onClick);
    const node = { id, isSeparator, isEnabled: !isDisabled, label, children: submenu.map(add) };
    entries.set(id, { node, onClick });
    return node;
  }

  return {
    root,
    replace(items: readonly MenuItem[]): void {
      entries.clear();
      root.children = items.map(add);
    },
    find: (id: number) => (id === root.id ? root : entries.get(id)?.node),
    list: () => [root, ...[...entries.values()].map(({ node }) => node)],
    click(id: number): void {
      const entry = entries.get(id);
      if (entry?.node.isEnabled) entry.onClick?.();
    },
  };
}

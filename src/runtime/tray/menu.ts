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
  // Numbers are never used again, so a click in a menu that has been replaced cannot hit another item.
  let lastId = 0;

  function add(item: MenuItem): MenuNode {
    const isSeparator = item.type === 'separator';
    const { label = '', isDisabled = false, onClick = undefined, submenu = [] } = isSeparator ? {} : item;
    const node = { id: ++lastId, isSeparator, isEnabled: !isDisabled, label, children: submenu.map(add) };
    entries.set(node.id, { node, onClick });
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

/*
 * Serves a menu on D-Bus through the `com.canonical.dbusmenu` interface. The items live in the
 * menu from `createMenu`: the handlers read them when a panel asks, and clicks go back to it by
 * item number. The function that the caller gets replaces the items and then announces a new
 * revision, so that the panel can fetch the layout again.
 */
import type { Bus } from '../system/bus.ts';
import type { MenuItem } from '../types.ts';
import { createMenu, type MenuNode } from './menu.ts';

type MenuEvent = [id: number, name: string];

/** Offers a menu in the form that Linux panels read, and answers the function that replaces its items. */
export async function exportMenu(bus: Bus, path: string): Promise<(items: readonly MenuItem[]) => void> {
  const { variant } = bus;
  const menu = createMenu();
  let revision = 0;

  function toProperties({ isSeparator, label, isEnabled, children }: MenuNode): Record<string, unknown> {
    if (isSeparator) return { type: variant('s', 'separator') };
    return {
      // A single underscore would mark the next letter as the item's key.
      label: variant('s', label.replaceAll('_', '__')),
      enabled: variant('b', isEnabled),
      ...(children.length > 0 && { 'children-display': variant('s', 'submenu') }),
    };
  }

  function toLayout(node: MenuNode, depth: number): unknown[] {
    // `depth` counts the levels below this node: 1 gives the direct children without theirs, and
    // -1 never reaches 0 on the way down, so it gives the whole tree. A node cut off here still
    // has its "children-display", which tells the panel that there is more to ask for.
    const children = depth === 0 ? [] : node.children;
    // Each child is wrapped in a variant because a D-Bus signature cannot contain itself.
    return [node.id, toProperties(node), children.map((child) => variant('(ia{sv}av)', toLayout(child, depth - 1)))];
  }

  function find(id: number): MenuNode {
    const node = menu.find(id);
    if (!node) throw new Error(`The menu has no item ${id}`);
    return node;
  }

  function receive([id, name]: MenuEvent): void {
    // After the answer, because a click may end the application.
    if (name === 'clicked') setImmediate(menu.click, id);
  }

  const definition = bus.defineInterface({
    name: 'com.canonical.dbusmenu',
    properties: {
      Version: { type: 'u', access: 'read', value: 3 },
      Status: { type: 's', access: 'read', value: 'normal' },
    },
    signals: { LayoutUpdated: { args: { revision: 'u', parent: 'i' } } },
    methods: {
      GetLayout: {
        in: { id: 'i', depth: 'i', names: 'as' },
        out: { revision: 'u', layout: '(ia{sv}av)' },
        handler: ({ id, depth }) => ({ revision, layout: toLayout(find(id), depth) }),
      },
      GetGroupProperties: {
        in: { ids: 'ai', names: 'as' },
        out: { properties: 'a(ia{sv})' },
        // No ids means the whole menu, the root included; unknown ids are left out of the answer.
        handler: ({ ids }: { ids: number[] }) =>
          menu
            .list()
            .filter(({ id }) => ids.length === 0 || ids.includes(id))
            .map((node) => [node.id, toProperties(node)]),
      },
      Event: {
        in: { id: 'i', name: 's', data: 'v', time: 'u' },
        handler: ({ id, name }) => receive([id, name]),
      },
      EventGroup: {
        in: { events: 'a(isvu)' },
        out: { unknownIds: 'ai' },
        handler({ events }: { events: MenuEvent[] }) {
          // Clicks are deferred, so the unknown ids below are worked out before a click handler
          // can replace the menu.
          events.forEach(receive);
          return events.map(([id]) => id).filter((id) => !menu.find(id));
        },
      },
      AboutToShow: { in: { id: 'i' }, out: { needsUpdate: 'b' }, handler: () => false },
    },
  });
  await bus.client.export(path, definition);

  return (items) => {
    menu.replace(items);
    // Raised before it is sent: the first replacement announces 1, and a `GetLayout` after it
    // answers 1 as well. Naming the root as parent declares the whole menu changed.
    definition.emit.LayoutUpdated?.(++revision, menu.root.id);
  };
}

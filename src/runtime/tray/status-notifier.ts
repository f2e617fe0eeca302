import { basename, dirname } from 'node:path';
import { type Bus, connectBus, type Service } from '../system/bus.ts';
import type { Tray, TrayOptions } from '../types.ts';
import { exportMenu } from './dbus-menu.ts';

const WATCHER: Service = {
  destination: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
};
const MENU_PATH = '/MenuBar';

/** A tray icon on Linux: an object on the session bus, which the panel reads and draws. */
export async function startStatusNotifier(options: TrayOptions): Promise<Tray | undefined> {
  await using failure = new AsyncDisposableStack();
  const bus = failure.use(await connectBus('session'));
  if (!bus) return undefined;

  const setMenu = await exportMenu(bus, MENU_PATH);
  await bus.client.export('/StatusNotifierItem', defineItem(bus, options));

  let isShown = false;
  const register = async () => {
    isShown = (await bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', [bus.client.name])) !== undefined;
  };
  // A panel that restarts has forgotten its icons.
  await bus.onOwnerChanged(WATCHER.destination, (hasOwner) => {
    isShown = false;
    if (hasOwner) register().catch((error: unknown) => console.warn('[runtime] The panel refused the icon:', error));
  });
  // At a login the panel may start after us, and then asks for no icons: it has to be heard coming.
  await register();

  const running = failure.move();
  bus.client.connection.on('close', () => {
    isShown = false;
  });
  return {
    get isShown() {
      return isShown && !running.disposed;
    },
    setMenu: (items) => running.disposed || setMenu(items),
    stop: () => running.disposeAsync(),
  };
}

function defineItem(bus: Bus, { appId, iconPath, tooltip, onClick }: TrayOptions) {
  const constant = (type: string, value: unknown) => ({ type, access: 'read' as const, value });
  return bus.defineInterface({
    name: 'org.kde.StatusNotifierItem',
    properties: {
      Category: constant('s', 'ApplicationStatus'),
      Id: constant('s', appId),
      Title: constant('s', tooltip),
      Status: constant('s', 'Active'),
      IconName: constant('s', basename(iconPath, '.png')),
      IconThemePath: constant('s', dirname(iconPath)),
      ToolTip: constant('(sa(iiay)ss)', ['', [], tooltip, '']),
      ItemIsMenu: constant('b', false),
      Menu: constant('o', MENU_PATH),
    },
    methods: { Activate: { in: { x: 'i', y: 'i' }, handler: () => void onClick?.() } },
  });
}

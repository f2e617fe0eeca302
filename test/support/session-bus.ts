/*
 * Runs a private D-Bus session bus and plays the desktop's side of a tray icon on it.
 * `startSessionBus` comes first, since it sets the address that later connections and child
 * processes pick up from the environment. `offer` puts one object on the bus under a well-known
 * name, and `startPanel` uses it to take an icon's registration and then work its menu.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { defineInterface, type InterfaceDefinition, sessionBus, Variant } from 'dbus-native';
import { createTemporaryFolder } from './temporary-folder.ts';
import { needsLinuxTools } from './tools.ts';
import { waitFor } from './wait-for.ts';

/** The options of a test that needs `startSessionBus`. */
export const NEEDS_BUS = needsLinuxTools('dbus-daemon');

/** The bus of this process and of all that it starts from now on. */
export async function startSessionBus() {
  const folder = createTemporaryFolder();
  // Without service folders, so that nothing of this machine's desktop is started.
  const config = join(folder.path, 'bus.conf');
  // The policy lets every client send, receive and own any name.
  const policy = '<allow send_destination="*"/><allow receive_sender="*"/><allow own="*"/>';
  const listen = `<listen>unix:path=${folder.path}/bus</listen>`;
  writeFileSync(config, `<busconfig>${listen}<policy context="default">${policy}</policy></busconfig>`);
  const daemon = spawn('dbus-daemon', [`--config-file=${config}`, '--print-address']);
  // The daemon prints its address once it listens, so this wait also makes sure that clients can
  // connect.
  process.env.DBUS_SESSION_BUS_ADDRESS = String(await once(daemon.stdout, 'data')).trim();

  return {
    folder: folder.path,
    [Symbol.dispose]() {
      daemon.kill();
      folder.remove();
    },
  };
}

/** Plays a part of the desktop on the bus. */
export async function offer(name: string, path: string, definition: InterfaceDefinition) {
  const bus = sessionBus();
  // The object is exported before the name is taken, so that whoever sees the name appear finds
  // the object there.
  await bus.export(path, defineInterface(definition));
  await bus.ownName(name);
  return bus;
}

/** A panel that takes one tray icon. */
export async function startPanel() {
  // Empty until an icon registers. A later registration replaces it.
  let destination = '';
  const name = 'org.kde.StatusNotifierWatcher';
  const register = ({ service }: { service: string }) => {
    destination = service;
  };
  const methods = { RegisterStatusNotifierItem: { in: { service: 's' }, handler: register } };
  const bus = await offer(name, '/StatusNotifierWatcher', { name, methods });

  const callMenu = (member: string, signature: string, body: unknown[]) =>
    bus.invoke({ destination, path: '/MenuBar', interface: 'com.canonical.dbusmenu', member, signature, body });
  // The signature stands for the item's id, the event's name, a variant with its data, and a
  // timestamp.
  const click = (id: number) => callMenu('Event', 'isvu', [id, 'clicked', new Variant('s', ''), 0]);
  // Asks for the whole tree below the root, with all properties. The reply holds a revision and
  // the root as id, properties and children, so `[1][2]` is the list of top-level items.
  const listItems = async () => (await callMenu('GetLayout', 'iias', [0, -1, []]))[1][2];

  return {
    getIcon: () => bus.proxy(destination, '/StatusNotifierItem'),
    listItems,
    click,
    async choose(label: string): Promise<void> {
      // Gives an empty string while no icon is registered, which keeps the menu from being called
      // without a destination.
      const findItem = async () =>
        destination &&
        (await listItems()).find(([, properties]: [number, { label?: string }]) => properties.label === label);
      const [id] = await waitFor(`"${label}" in the tray`, findItem);
      await click(id);
    },
    [Symbol.asyncDispose]: () => bus.close(),
  };
}

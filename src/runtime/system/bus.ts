import { once } from 'node:events';
import { Socket } from 'node:net';
import type { Message, MessageBus } from 'dbus-native';
import { withTimeout } from '../waiting.ts';

const TIMEOUT_MS = 10_000;
const BUS_ITSELF = { destination: 'org.freedesktop.DBus', interface: 'org.freedesktop.DBus' };
const NOT_OFFERED = /\.(ServiceUnknown|NameHasNoOwner|UnknownMethod|UnknownInterface|UnknownObject|Spawn\.\w+)$/;

/** One interface of one object on a bus. */
export interface Service {
  destination: string;
  path: string;
  interface: string;
}

export type Bus = NonNullable<Awaited<ReturnType<typeof connectBus>>>;

/** A connection to a Linux desktop's message bus, which does not keep the process alive; undefined without a bus. */
export async function connectBus(kind: 'session' | 'system') {
  const library = await import('dbus-native');
  let client: MessageBus;
  try {
    client = kind === 'session' ? library.sessionBus({ timeout: TIMEOUT_MS }) : library.systemBus();
    // A lost connection fails the calls that are under way.
    client.connection.on('error', () => {});
    await withTimeout(once(client.connection, 'connect'), TIMEOUT_MS, 'Connecting to the message bus');
  } catch {
    // Servers, containers and bare window managers have no bus.
    return undefined;
  }
  if (client.connection.stream instanceof Socket) client.connection.stream.unref();

  /** Listens for as long as the connection lasts. */
  async function onSignal(
    { destination, interface: name }: Omit<Service, 'path'>,
    member: string,
    listener: (body: unknown[]) => void,
  ): Promise<void> {
    client.connection.on('message', (message: Message) => {
      if (message.interface === name && message.member === member) listener(message.body ?? []);
    });
    await client.addMatch(`type='signal',sender='${destination}',interface='${name}',member='${member}'`);
  }

  return {
    client,
    defineInterface: library.defineInterface,
    variant: (signature: string, value: unknown) => new library.Variant(signature, value),

    /** Undefined when nobody on this desktop offers the service. */
    async call(service: Service, member: string, signature: string, body: unknown[]) {
      try {
        return { value: await client.invoke<unknown>({ ...service, member, signature, body }) };
      } catch (error) {
        if (error instanceof library.DBusError && NOT_OFFERED.test(error.dbusName ?? '')) return undefined;
        throw error;
      }
    },

    onSignal,

    /** Tells when a service comes or goes. */
    onOwnerChanged: (destination: string, listener: (hasOwner: boolean) => void) =>
      onSignal(BUS_ITSELF, 'NameOwnerChanged', ([name, , owner]) => name === destination && listener(owner !== '')),

    [Symbol.asyncDispose]: () => client.close(),
  };
}

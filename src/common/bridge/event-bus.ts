import type { Disposer } from './endpoints.ts';
import { type BridgeEvent, isProviderEvent } from './protocol.ts';

/** Sends an event to the one peer from which another came. */
export type Reply = (name: string, data: unknown) => unknown;
export type Listener = (data: unknown, reply?: Reply) => void;
/** Runs before the listeners of an event; a failure keeps the event from them. */
export type Interceptor = (event: BridgeEvent) => unknown;

/** The listeners of one process. */
export function createEventBus() {
  // Each registration is an object of its own, so that a listener added twice is called twice.
  const registrations = new Map<string, Set<{ listener: Listener }>>();
  const interceptors: Interceptor[] = [];

  function on(name: string, listener: Listener): Disposer {
    const registration = { listener };
    registrations.set(name, (registrations.get(name) ?? new Set()).add(registration));
    return () => remove(name, (other) => other === registration);
  }

  function off(name: string, listener: Listener): void {
    remove(name, (registration) => registration.listener === listener);
  }

  function remove(name: string, isMeant: (registration: { listener: Listener }) => boolean): void {
    const ofName = registrations.get(name);
    for (const registration of ofName ?? []) {
      if (isMeant(registration)) ofName?.delete(registration);
    }
    if (ofName?.size === 0) registrations.delete(name);
  }

  function intercept(interceptor: Interceptor): Disposer {
    interceptors.push(interceptor);
    return () => {
      const index = interceptors.indexOf(interceptor);
      if (index >= 0) interceptors.splice(index, 1);
    };
  }

  /** Answers whether anybody listens. */
  function deliver(name: string, data: unknown, reply?: Reply): boolean {
    const listeners = [...(registrations.get(name) ?? [])];
    for (const { listener } of listeners) {
      if (interceptors.length === 0 || isProviderEvent(name)) {
        listener(data, reply);
        continue;
      }
      Promise.all(interceptors.map(async (interceptor) => interceptor({ name, data })))
        .then(() => listener(data, reply))
        .catch((error) => console.warn(`[bridge] Event "${name}" was not delivered:`, error));
    }
    return listeners.length > 0;
  }

  return { on, off, intercept, deliver };
}

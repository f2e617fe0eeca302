import { EventEmitter } from 'node:events';
import type { Cancellable, EventSource, Unsubscribe } from './types.ts';

export class Emitter<Events extends { [Name in keyof Events]: unknown[] }> implements EventSource<Events> {
  readonly #events = new EventEmitter().setMaxListeners(0);

  on<Name extends keyof Events>(name: Name, listener: (...values: Events[Name]) => void): Unsubscribe {
    this.#events.on(String(name), listener);
    return () => this.#events.off(String(name), listener);
  }

  emit<Name extends keyof Events>(name: Name, ...values: Events[Name]): void {
    this.#events.emit(String(name), ...values);
  }
}

/** Sends a cancellable event through `emit`, and tells whether no listener cancelled it. */
export function isAllowed(emit: (event: Cancellable) => void): boolean {
  let isCancelled = false;
  emit({
    preventDefault() {
      isCancelled = true;
    },
  });
  return !isCancelled;
}

import type { BridgeEmitter } from '../../src/common/bridge/endpoints.ts';

/** An event of the API surface that only this process emits and hears. */
export function createEmitter<Payload>(): BridgeEmitter<Payload> {
  const listeners = new Set<(payload: Payload) => void>();
  return {
    on(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    emit(payload) {
      for (const listener of listeners) listener(payload);
    },
  };
}

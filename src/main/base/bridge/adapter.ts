import type { Bridge, LocalEmitter } from '../../../common/bridge/bridge.ts';
import { BRIDGE_ERROR_EVENT, isBridgeEvent, type OversizeNotice } from '../../../common/bridge/protocol.ts';
import { ADAPTER_BRIDGE_EVENT_KEY, MAX_IPC_PAYLOAD_SIZE } from '../../../common/host-interface.ts';
import type { AppWindow } from '../../../runtime/index.ts';
import { broadcastToAll } from './browsers.ts';

type BridgeWindow = Pick<AppWindow, 'isClosed' | 'handle' | 'send'>;

let petNotifyHook: ((name: string, data: unknown) => void) | null = null;

/** @public Sees every event that the host emits. The pet hears what agents do from the backend, and needs none. */
export function setPetNotifyHook(hook: typeof petNotifyHook): void {
  petNotifyHook = hook;
}

/** Carries the host's bridge to its windows. Events go to all of them; an answer goes only to the one that asked. */
export function installMainBridgeAdapter(bridge: Bridge, maxPayloadSize = MAX_IPC_PAYLOAD_SIZE) {
  let adapterWindowList: BridgeWindow[] = [];
  let local: LocalEmitter | undefined;

  bridge.adapter({
    on(emitter) {
      local = emitter;
    },
    emit(name, data) {
      try {
        petNotifyHook?.(name, data);
      } catch {
        // The pet must not keep an event from the windows.
      }
      adapterWindowList = adapterWindowList.filter((window) => !window.isClosed);
      sendTo(adapterWindowList, name, data);
      broadcastToAll(name, data);
    },
  });

  function sendTo(windows: BridgeWindow[], name: string, data: unknown): void {
    let text = serialize(name, data);
    if (text.length > maxPayloadSize) {
      const size = text.length;
      console.error(`[adapter] Bridge event "${name}" too large (${(size / 1024 / 1024).toFixed(1)}MB), skipped`);
      const notice: OversizeNotice = { originalEvent: name, reason: 'payload_too_large', size };
      text = serialize(BRIDGE_ERROR_EVENT, notice);
    }
    for (const window of windows) window.send(ADAPTER_BRIDGE_EVENT_KEY, text);
  }

  function initMainAdapterWithWindow(window: BridgeWindow): void {
    adapterWindowList.push(window);
    window.handle(ADAPTER_BRIDGE_EVENT_KEY, (text) => {
      const event: unknown = JSON.parse(String(text));
      if (!isBridgeEvent(event)) throw new Error('Not a bridge event');
      local?.emit(event.name, event.data, (name, data) => sendTo([window], name, data));
    });
  }

  return { initMainAdapterWithWindow };
}

function serialize(name: string, data: unknown): string {
  try {
    return JSON.stringify({ name, data });
  } catch (error) {
    throw new Error(`[adapter] Failed to serialize bridge event: ${name}`, { cause: error });
  }
}
